import { CHECKLIST_TOOLS } from './checklist-tools'
import { HOST_TOOLS } from './host-tools'
import { INBOX_LIST, INBOX_NOTIFY } from './inbox-tools'
import { ORGANISING_TOOLS } from './organising-tools'
import { SESSION_TOOLS } from './session-tools'
import type { Tool } from './tool'

/** What agents can do, in the order in which they are told. They choose by these texts alone. */
export const TOOLS: readonly Tool[] = [
  ...SESSION_TOOLS,
  INBOX_NOTIFY,
  ...HOST_TOOLS,
  INBOX_LIST,
  ...CHECKLIST_TOOLS,
  ...ORGANISING_TOOLS,
]
