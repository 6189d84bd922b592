import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { parse } from 'smol-toml'
import { runHook } from './run-hook.mjs'

/**
 * Runs the program that Codex's configuration names in `notify`, as it does: after each turn, with the news as its last
 * argument.
 * @param {import('./stand-in.mjs').AgentFiles} files
 * @returns {import('./stand-in.mjs').AgentHooks}
 */
export function codexHooks(files) {
  const config = join(process.env['CODEX_HOME'] || join(homedir(), '.codex'), 'config.toml')
  const notify = () => {
    try {
      return /** @type {string[]} */ (parse(readFileSync(config, 'utf8'))['notify'] ?? [])
    } catch {
      return []
    }
  }
  return {
    async finish(answer) {
      const [program, ...args] = notify()
      const news = {
        type: 'agent-turn-complete',
        'thread-id': files.conversationId(),
        'turn-id': '1',
        cwd: process.cwd(),
        'input-messages': [],
        'last-assistant-message': answer,
      }
      if (program) await runHook(program, [...args, JSON.stringify(news)], '')
    },
  }
}
