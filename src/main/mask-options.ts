import { userInfo } from 'node:os'
import type { MaskOptions } from '../shared/mask-secrets'

/** How this person's texts are masked before they leave the application's own views. */
export function maskOptions(homeDir: string): MaskOptions {
  const username = currentUsername()
  return { homeDir, ...(username !== undefined && { username }) }
}

function currentUsername(): string | undefined {
  try {
    return userInfo().username
  } catch {
    return undefined
  }
}
