/** Groups sessions of any workspace in the all-sessions list. A session names the one folder that it is in. */
export interface SessionFolder {
  id: string
  name: string
  isExpanded: boolean
  createdAt: number
}
