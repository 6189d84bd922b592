import { execFileSync } from 'node:child_process'
import { expect } from 'vitest'
import type { TerminalManager } from '../src/main/terminal/terminal-manager'
import { eventually } from './eventually'

/** For an agent that is to hang for a while. Its shell rests meanwhile, as it would take the terminal back from it. */
export async function freezer(host: TerminalManager, id: string) {
  const shell = host.shellPid(id)!
  const { pid } = await host.foregroundAgent(id)
  process.kill(shell, 'SIGSTOP')
  const state = () => execFileSync('ps', ['-o', 'state=', '-p', `${shell}`], { encoding: 'utf8' })
  await eventually(() => expect(state()).toMatch(/^T/))
  return {
    freeze: () => process.kill(pid!, 'SIGSTOP'),
    thaw() {
      for (const stopped of [pid!, shell]) process.kill(stopped, 'SIGCONT')
    },
  }
}
