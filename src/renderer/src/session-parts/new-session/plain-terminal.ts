import type { CustomTemplate } from '../../../../shared/records/workspaces'

/** The choice of no template. */
export const PLAIN_TERMINAL: CustomTemplate = {
  id: 'plain',
  name: 'Plain Terminal',
  icon: 'terminal',
  description: 'Basic terminal',
  command: '',
}
