/* An application that lives for one command: one_command FOLDER COMMAND ARGUMENTS */
#include "zelto_core.h"

int main(int count, char** arguments) {
  ZeltoEngine* engine = NULL;
  return count != 4 || zelto_engine_new(arguments[1], &engine, NULL) != 0 ||
         zelto_engine_call(engine, arguments[2], arguments[3], NULL) != 0;
}
