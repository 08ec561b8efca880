// Redundant pairs of ports and double channels.
#pragma once

void AlterPortSel();
