/*
 * Searches sessions, plugins and files for the words behind an "@" and joins the answers into one
 * list. Sessions are asked for at once, the other two after a short pause, and each answer is
 * stored together with the query it belongs to. The memo at the end puts sessions first, then
 * plugins, then files, whichever came first.
 */
import { useEffect, useMemo, useState } from 'react'
import type { ChatTransport } from '../../../../shared/conversation/chat-transport'
import type { MenuChoice } from './choices'

const SEARCH_DELAY_MS = 120

interface Found {
  query: string
  choices: readonly MenuChoice[]
}

const NOTHING: Found = { query: '', choices: [] }

/** What may be meant by the words behind an "@"; null when there is none. */
export function useMentions(
  transport: ChatTransport,
  sessionId: string,
  query: string | null,
): readonly MenuChoice[] {
  const [sessions, setSessions] = useState(NOTHING)
  const [plugins, setPlugins] = useState(NOTHING)
  const [files, setFiles] = useState(NOTHING)

  useEffect(() => {
    if (query === null) {
      // The next "@" must not offer files of this one.
      setFiles(NOTHING)
      return
    }
    // Belongs to this one run of the effect. The cleanup turns it off, so an answer that comes
    // late for an older query or session is dropped.
    let isCurrent = true
    const search = async (
      ask: () => Promise<readonly MenuChoice[]> | undefined,
      show: (found: Found) => void,
    ): Promise<void> => {
      let choices: readonly MenuChoice[] = []
      try {
        // A transport without the optional method gives undefined and so an empty list. A failed
        // search ends the same way, which replaces the rows of the query before.
        choices = (await ask()) ?? []
      } catch (error) {
        console.error('[chat] A search for mentions failed:', error)
      }
      if (isCurrent) show({ query, choices })
    }
    void search(
      () =>
        transport
          .listSessionMentions?.(sessionId, query)
          .then(rows => rows.map(session => ({ kind: 'session', session }))),
      setSessions,
    )
    // Each change of the query clears this timer, so quick typing starts only the last of these
    // searches.
    const timer = setTimeout(() => {
      void search(
        () =>
          transport
            .listPluginMentions?.(sessionId, query)
            .then(groups =>
              groups.flatMap(group =>
                group.items.map((item): MenuChoice => ({ kind: 'plugin', group, item })),
              ),
            ),
        setPlugins,
      )
      void search(
        () =>
          transport.searchFiles(sessionId, query).then(paths => paths.map(path => ({ kind: 'file', path }))),
        setFiles,
      )
    }, SEARCH_DELAY_MS)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [transport, sessionId, query])

  return useMemo(() => {
    if (query === null) return []
    const answering = (found: Found) => (found.query === query ? found.choices : [])
    // Files are taken without comparing their query: the former ones stay until the new answer is
    // there.
    return [...answering(sessions), ...answering(plugins), ...files.choices]
  }, [query, sessions, plugins, files])
}
