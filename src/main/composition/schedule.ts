import { CronService } from '../schedule/cron-service'
import { LoopManager } from '../schedule/loop-manager'

export interface Schedule {
  crons: CronService
  loops: LoopManager
}

export function composeSchedule(): Schedule {
  return { crons: new CronService(), loops: new LoopManager() }
}
