#pragma once

// Whether this computer lets its service send Ctrl+Alt+Del. That is for its administrators to say, in a file that only
// the system can change; where they said nothing, the set-up allows it.
namespace zelto::helper {

bool software_sas_allowed();

/// Leaves alone what was decided before, and remembers when it was this program that allowed it.
void enable_software_sas_policy();

/// Takes back only what this program allowed.
void undo_software_sas_policy();

}  // namespace zelto::helper
