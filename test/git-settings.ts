import { vi } from 'vitest'

/** Has git commit as "me", whoever works on this machine, and follow these settings, until the environment is restored. */
export function stubGitSettings(more: Readonly<Record<string, string>> = {}): void {
  const settings = Object.entries({ 'user.name': 'me', 'user.email': 'me', ...more })
  vi.stubEnv('GIT_CONFIG_COUNT', String(settings.length))
  for (const [index, [key, value]] of settings.entries()) {
    vi.stubEnv(`GIT_CONFIG_KEY_${index}`, key)
    vi.stubEnv(`GIT_CONFIG_VALUE_${index}`, value)
  }
}
