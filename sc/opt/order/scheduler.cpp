#include "sc/opt/order/scheduler.h"

#include "sc/target/target_info.h"

namespace sc {

SCScheduler::SCScheduler(Compiler* c, bool postAllocation) : compiler(c) {
  const SCTargetInfo* target = c->targetInfo;
  sgprLimit = target->GetSgprBudget();
  vgprLimit = target->GetVgprBudget();
  if (vgprLimit > 128) vgprLimit = 128;
  // The client may want another compromise between registers and latency.
  const SCShaderDescription* description = c->description();
  if (description->scheduleVgprLimit) vgprLimit = description->scheduleVgprLimit;
  if (description->scheduleSgprLimit) sgprLimit = description->scheduleSgprLimit;

  auto set = [this](uint8_t flag, bool on) { flags |= on ? flag : 0; };
  set(LivenessBased, c->IsSwitchOn(Switch::ScheduleByLiveness));
  set(LatencyGroups, c->IsSwitchOn(Switch::ScheduleByGroups) || postAllocation);
  set(PostAllocation, postAllocation);
  set(Switch142, c->IsSwitchOn(Switch::MemoryForQuorlan));
  set(Switch122, c->IsSwitchOn(Switch::Xnack));
  set(Switch203, c->IsSwitchOn(Switch::SeparateLds));
  set(PixelOrCompute, c->stage() == SCStagePS || c->stage() == SCStageCS);
}

}  // namespace sc
