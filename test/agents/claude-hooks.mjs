import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { runHook } from './run-hook.mjs'

/**
 * Runs the hooks and the status line that Claude Code's settings name, as it does: one after the other, through a
 * shell, with what happened as JSON on the standard input.
 * @param {import('./stand-in.mjs').AgentFiles} files
 * @returns {import('./stand-in.mjs').AgentHooks}
 */
export function claudeHooks(files) {
  const config = process.env['CLAUDE_CONFIG_DIR'] || join(homedir(), '.claude')
  const settings = () => {
    try {
      return JSON.parse(readFileSync(join(config, 'settings.json'), 'utf8'))
    } catch {
      return {}
    }
  }
  /** @param {string} name @param {object} [more] */
  const payload = (name, more) =>
    JSON.stringify({
      session_id: files.conversationId(),
      cwd: process.cwd(),
      hook_event_name: name,
      ...more,
    })

  /** @param {string} name @param {object} [more] */
  const tell = async (name, more) => {
    for (const { hooks } of settings().hooks?.[name] ?? []) {
      for (const { command } of hooks) await runHook('/bin/sh', ['-c', command], payload(name, more))
    }
  }
  return {
    start: () => tell('SessionStart', { source: 'startup' }),
    prompt: prompt => tell('UserPromptSubmit', { prompt }),
    permission: command =>
      tell('PermissionRequest', { tool_name: 'Bash', tool_input: { command }, permission_mode: 'default' }),
    finish: () => tell('Stop', { stop_hook_active: false }),
    end: () => tell('SessionEnd', { reason: 'prompt_input_exit' }),
    async statusLine() {
      const { command } = settings().statusLine ?? {}
      const state = {
        model: { id: 'claude-opus-4', display_name: 'Opus' },
        version: '2.0.0',
        context_window: { used_percentage: 8 },
        rate_limits: { five_hour: { used_percentage: 42, resets_at: Math.floor(Date.now() / 1000) + 3600 } },
      }
      return command ? runHook('/bin/sh', ['-c', command], payload('Status', state)) : ''
    },
  }
}
