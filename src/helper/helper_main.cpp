#include <string>
#include <vector>

#include "helper/command_line.hpp"

int main(int count, char** arguments) {
  return zelto::helper::run_command_line(std::vector<std::string>(arguments, arguments + count));
}
