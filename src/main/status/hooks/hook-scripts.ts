import { shellWord } from '../../login-shell/login-shell'

/** Stands in every script, and marks a command as ours. */
export const HOOK_MARKER = 'orvane-bridge'

/** The person's own commands, which the scripts run in turn. */
interface Delegates {
  statusLine?: string | undefined
  notify?: readonly string[] | undefined
}

/** Each script leaves what its agent says as a file in the spool. The agent notices nothing, whatever fails. */
export function hookScripts({ statusLine, notify }: Delegates): Record<string, string> {
  return {
    'claude-hook.sh': `#!/bin/sh
# ${HOOK_MARKER}: tells Orvane what Claude Code does.
${OPEN_EVENT}
if [ -n "$event" ]; then
  session=$(printf '%s' "$ORVANE_SESSION_ID" | tr -cd 'A-Za-z0-9-')
  { printf '{"orvane":{"source":"claude-hook","session":"%s"},"payload":' "$session"; cat; printf '}'; } >"$event" 2>/dev/null
else
  cat >/dev/null
fi
exit 0
`,
    'claude-statusline.sh': `#!/bin/sh
# ${HOOK_MARKER}: tells Orvane what Claude Code's status line knows, and prints the status line.
input=$(cat)
${OPEN_EVENT}
if [ -n "$event" ]; then
  printf '%s%s}' '${envelope('claude-statusline')}' "$input" >"$event" 2>/dev/null
fi
${statusLine?.trim() ? onceOnly(`printf '%s' "$input" | ${INSIDE}=1 /bin/sh -c ${shellWord(statusLine)} 2>/dev/null`) : ''}${MODEL_NAME}
exit 0
`,
    'codex-notify.sh': `#!/bin/sh
# ${HOOK_MARKER}: tells Orvane when Codex has finished a turn.
${OPEN_EVENT}
if [ -n "$event" ]; then
  printf '%s%s}' '${envelope('codex-notify')}' "$1" >"$event" 2>/dev/null
fi
${notify?.length ? onceOnly(`${INSIDE}=1 ${notify.map(shellWord).join(' ')} "$@" 2>/dev/null`) : ''}exit 0
`,
  }
}

/** Set for the person's own command, which may lead back to our script, by whatever path. */
const INSIDE = 'ORVANE_INSIDE_COMMAND'

const onceOnly = (command: string) => `if [ -z "$${INSIDE}" ]; then
  ${command}
  exit 0
fi
`

/** While Orvane is closed, nobody else empties the spool. */
const OPEN_EVENT = `spool=\${ORVANE_SPOOL:-$HOME/.orvane/events}
(umask 077; mkdir -p "$spool") 2>/dev/null
find "$spool" -maxdepth 1 -type f -name 'ev-*' -mmin +10 -exec rm -f {} + 2>/dev/null
event=$(mktemp "$spool/ev-XXXXXXXX" 2>/dev/null)`

const MODEL_NAME = `name=$(printf '%s\\n' "$input" |
  sed -n 's/.*"display_name"[[:blank:]]*:[[:blank:]]*"\\([^"]*\\)".*/\\1/p' | head -n 1)
printf '%s' "\${name:-claude}"`

const envelope = (source: string) => `{"orvane":{"source":"${source}"},"payload":`
