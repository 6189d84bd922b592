import { spawnSync } from 'node:child_process'

const { stdout } = spawnSync('bash', ['-c', 'bind -v 2>/dev/null'], { encoding: 'utf8' })

/** A shell that marks pastes, without start files. The bash that macOS brings is too old for that. */
export const PASTE_SHELL = stdout.includes('enable-bracketed-paste on') ? 'bash --norc' : 'zsh -f'
