/*
 * Writes the text that tells an agent about the relatives of a session. The tree's four groups
 * become titled sections in a fixed order, each entry becomes one line, and a hint about the tools
 * closes the text.
 */
import type { SessionTree } from '../../../../shared/organisation/session-tree'
import type { SessionEntry } from '../../../../shared/records/lists'
import type { SessionPeek } from '../../../../shared/session-peek'

const SECTIONS: readonly { part: keyof SessionTree; title: string }[] = [
  { part: 'descendants', title: 'Below this session (it opened them, or they were put under it)' },
  { part: 'ancestors', title: 'Above this session (they opened it)' },
  { part: 'siblings', title: 'Beside this session (same parent)' },
  { part: 'other', title: 'Also related' },
]

const HINT =
  'Read a session with the Orvane MCP tool read_output (session_id: its id), send it work with send_input, and wait for it with wait_for_idle. list_session_relations shows its relations.'

const STATE_WORDS: Readonly<Record<string, string | undefined>> = {
  busy: 'working',
  idle: 'idle',
  starting: 'starting',
  exited: 'exited',
}

/** What a session does, in words; nothing when nobody can tell. */
export function stateOf(peek: SessionPeek | undefined): string | undefined {
  // Waiting for input wins over the state, so a busy session that waits reads "waiting for you". A
  // missing peek or an unlisted state gives undefined.
  return peek?.awaitingInput ? 'waiting for you' : STATE_WORDS[peek?.state ?? '']
}

/** Tells an agent which sessions belong to one, and how to reach them. `picked` names those to list; none means all. */
export function relatedForAgent(
  owner: { id: string; name: string },
  tree: SessionTree,
  peeks: ReadonlyMap<string, SessionPeek>,
  picked: ReadonlySet<string> = new Set(),
): string {
  // A full line reads: - "build" · shop · id 7 · working. Without a known state the filter drops
  // the last part along with its separator.
  const lineOf = ({ session, workspace }: SessionEntry) =>
    [`- "${session.name}"`, workspace.name, `id ${session.id}`, stateOf(peeks.get(session.id))]
      .filter(Boolean)
      .join(' · ')
  const sections = SECTIONS.flatMap(({ part, title }) => {
    const entries = tree[part].filter(({ session }) => picked.size === 0 || picked.has(session.id))
    // An empty group leaves out its title and blank line too.
    return entries.length > 0 ? ['', `${title}:`, ...entries.map(lineOf)] : []
  })
  return [`Sessions related to "${owner.name}" (id ${owner.id}) in Orvane`, ...sections, '', HINT].join('\n')
}
