#include "sc/opt/order/scheduler.h"

#include "sc/target/target_info.h"

namespace sc {

SCScheduler::SCScheduler(Compiler* c) : compiler(c) {
  const SCTargetInfo* target = c->targetInfo;
  sgprLimit = target->GetSgprBudget();
  vgprLimit = target->GetVgprBudget();
  if (vgprLimit > 128) vgprLimit = 128;
  // The client may want another compromise between registers and latency.
  const SCShaderDescription* description = c->description();
  if (description->scheduleVgprLimit) vgprLimit = description->scheduleVgprLimit;
  if (description->scheduleSgprLimit) sgprLimit = description->scheduleSgprLimit;
}

}  // namespace sc
