/*
 * Asks a host, over its kept connection, which skills and commands its Claude Code folder holds,
 * and turns the answer into chat commands. `forHost` answers from memory while that is fresh,
 * joins a reading that is under way, or starts one. A reading sends one shell script, which prints
 * a sentinel, the host's home and then a length-prefixed frame per file; the parser walks through
 * these in the same order. A run that fails gives an empty list with a sentence, which is
 * remembered like any other.
 */
import type { ChatCommand } from '../../../shared/conversation/chat-command'
import { maskSecretLines } from '../../../shared/mask-secrets'
import { isValidRemoteHost, remoteHostLabel } from '../../../shared/remote/host-name'
import { descriptionOf, frontmatterFields, isUserInvocable } from '../../transcript/commands/front-matter'
import { newSentinel } from '../ssh/host-script'
import type { KeptConnections } from '../ssh/kept-connections'
import { CLAUDE_CONFIG } from './sync-script'

const FRESH_MS = 10 * 60_000
/** A failure is told again for so long before the host is asked again. */
const FAILED_MS = 30_000
const TIMEOUT_MS = 15_000
const HEAD_BYTES = 16_384
/**
 * Both sides hold to this: awk cuts a text to it, and the parser stops at a frame that claims
 * more. Under `LC_ALL=C` awk counts bytes, as the parser's offsets do.
 */
const FRAME_BYTES = 8192
const MAX_SKILLS = 600
/**
 * 600 × 8448 × 2 = 10,137,600 bytes. Skills take about half of that at most; the rest is for
 * commands, whose number the script doesn't limit.
 */
const MAX_ANSWER_BYTES = MAX_SKILLS * (FRAME_BYTES + 256) * 2
const MAX_DESCRIPTION = 300

export interface HostCommandList {
  commands: ChatCommand[]
  /** Why there are none, as a sentence. */
  unavailable?: string
}

/** The skills and commands that Claude Code has on other machines. */
export class HostCommands {
  private readonly known = new Map<string, { list: HostCommandList; at: number }>()
  private readonly reading = new Map<string, Promise<HostCommandList>>()

  constructor(
    private readonly connections: Pick<KeptConnections, 'run'>,
    private readonly home: string,
  ) {}

  /** What was read last; asks no host. */
  peek(host: string): ChatCommand[] {
    return this.known.get(host)?.list.commands ?? []
  }

  /** Read anew now and then, once for all who ask meanwhile. */
  async forHost(host: string): Promise<HostCommandList> {
    const known = this.known.get(host)
    if (known && Date.now() - known.at < (known.list.unavailable ? FAILED_MS : FRESH_MS)) return known.list
    let reading = this.reading.get(host)
    if (!reading) {
      // The old list stays in `known` until this settles, so `peek` goes on answering from it
      // meanwhile. A failure then replaces it with an empty one.
      reading = this.read(host).then(list => {
        this.known.set(host, { list, at: Date.now() })
        this.reading.delete(host)
        return list
      })
      this.reading.set(host, reading)
    }
    return reading
  }

  private async read(host: string): Promise<HostCommandList> {
    if (!isValidRemoteHost(host)) return unavailable('.')
    const sentinel = newSentinel('CMDS')
    const limits = { timeoutMs: TIMEOUT_MS, maxOutputBytes: MAX_ANSWER_BYTES }
    const answer = await this.connections.run(host, listScript(sentinel), limits).catch(() => null)
    if (answer && !answer.ok && (answer.why === 'time' || answer.why === 'lost'))
      return unavailable(`: ${remoteHostLabel(host)} did not answer.`)
    // An empty array is truthy, so a host without commands gives a plain empty list. Only null,
    // from a failed run or an answer without the sentinel, becomes a reason.
    const commands = answer?.ok ? readHostCommands(answer.output, sentinel, this.home) : null
    return commands ? { commands } : unavailable(`: could not read them on ${remoteHostLabel(host)}.`)
  }
}

export function notConnected(host: string): HostCommandList {
  return unavailable(`: not connected to ${remoteHostLabel(host)}.`)
}

const unavailable = (why: string): HostCommandList => ({
  commands: [],
  unavailable: `Host skills unavailable${why}`,
})

/** The head of a file: its front matter, and the first line of its text. */
const HEAD_AWK = `BEGIN { FS = "\\t" }
{
  text = ""; size = 0; first = 1; inside = 0
  while (size < ${HEAD_BYTES} && (getline line < $3) > 0) {
    if (size + length(line) + 1 > ${HEAD_BYTES}) line = substr(line, 1, ${HEAD_BYTES} - size)
    size += length(line) + 1
    if (first && line ~ /^---\\r?$/) { inside = 1; text = line "\\n" }
    else if (inside) { text = text line "\\n"; if (line ~ /^---/) inside = 0 }
    else if (line !~ /^[ \\t\\r]*$/) { text = text line "\\n"; break }
    first = 0
  }
  close($3)
  text = substr(text, 1, ${FRAME_BYTES})
  printf "@@ %s %d %s\\n%s", $1, length(text), $2, text
}`

/**
 * Names or paths with a tab or newline are left out, as they would break the tab-separated rows
 * that awk reads. `walk` has a subshell for its body, so a nested call can't overwrite its
 * caller's `name`. It goes three folders deep and joins them with colons: `commands/a/b.md` is
 * listed as `a:b`. The awk program stands in single quotes, so it must not contain one.
 */
function listScript(sentinel: string): string {
  return `printf '%s\\nH %s\\n' ${sentinel} "$HOME"
config=${CLAUDE_CONFIG}
tab=$(printf '\\t')
list() {
  case $2$3 in *"$tab"* | *'
'*) return ;; esac
  printf '%s\\t%s\\t%s\\n' "$1" "$2" "$3"
}
skills() {
  count=0
  for folder in "$config"/skills/*/; do
    count=$((count + 1))
    [ $count -le ${MAX_SKILLS} ] || break
    name=\${folder%/}
    name=\${name##*/}
    case $name in [Ss][Yy][Nn][Cc][Ee][Dd]) continue ;; esac
    [ ! -f "\${folder}SKILL.md" ] || list S "$name" "\${folder}SKILL.md"
  done
}
walk() (
  for entry in "$1"/*; do
    name=\${entry##*/}
    if [ -d "$entry" ]; then
      [ "$3" -eq 0 ] || walk "$entry" "$2$name:" $(($3 - 1))
    elif [ -f "$entry" ]; then
      case $name in *.md) list C "$2\${name%.md}" "$entry" ;; esac
    fi
  done
)
{ skills; [ ! -d "$config/commands" ] || walk "$config/commands" "" 3; } | LC_ALL=C awk '${HEAD_AWK}'
exit 0`
}

/** Null when the script didn't run. */
function readHostCommands(output: Buffer, sentinel: string, home: string): ChatCommand[] | null {
  const begin = output.indexOf(`${sentinel}\n`)
  if (begin < 0) return null
  const homes = [home]
  const found: Record<'S' | 'C', ChatCommand[]> = { S: [], C: [] }
  const names = new Set<string>()
  let at = begin + sentinel.length + 1
  for (;;) {
    const end = output.indexOf('\n', at)
    const line = end < 0 ? '' : output.toString('utf8', at, end)
    at = end + 1
    if (line.startsWith('H /')) {
      homes.unshift(line.slice(2))
      continue
    }
    // A frame starts like `@@ S 120 some name`, followed by 120 bytes of text. A missing line end
    // leaves `line` empty, so nothing matches and the loop ends; a frame that was cut off is
    // dropped.
    const [, kind, length = '', listedName = ''] = /^@@ ([SC]) (\d+) (.*)$/.exec(line) ?? []
    const next = at + Number(length)
    if (!kind || Number(length) > FRAME_BYTES || next > output.length) break
    const fields = frontmatterFields(output.toString('utf8', at, next))
    at = next
    const name = ((kind === 'S' && fields.get('name')) || listedName).trim()
    // The script prints skills before commands, so a skill wins over a command of the same name.
    if (!isUserInvocable(fields) || !/^[^\s\p{Cc}]{1,100}$/u.test(name) || names.has(name)) continue
    names.add(name)
    const source = kind === 'S' ? 'skill' : 'command'
    found[kind as 'S' | 'C'].push({
      name,
      description: cleanDescription(descriptionOf(fields), homes),
      source,
    })
  }
  return [...found.S, ...found.C]
}

function cleanDescription(text: string, homes: readonly string[]): string {
  let line = text.replace(/[\p{Cc}\s]+/gu, ' ').trim()
  // The host's home is masked before the local one. Masking comes before the cut, which could
  // otherwise leave part of a secret that is no longer recognised.
  for (const homeDir of homes) line = maskSecretLines([line], { homeDir }).lines[0] ?? ''
  return line.length > MAX_DESCRIPTION ? `${line.slice(0, MAX_DESCRIPTION - 1)}…` : line
}
