import type { TaskReport } from '../../../shared/conversation/turns'
import { beginning } from '../../beginning'

/** UTF-16 code units of a task's answer that its report holds. */
const TASK_RESULT_CHARS = 16_000

export function reportedResult(answer: string): Pick<TaskReport, 'result' | 'result_cut'> {
  if (answer.length <= TASK_RESULT_CHARS) return { result: answer }
  return { result: beginning(answer, TASK_RESULT_CHARS), result_cut: true }
}
