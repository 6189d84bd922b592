import { flushSync } from 'react-dom'
import type { SessionEntry } from '../../../../shared/records/lists'
import { chooseSession } from '../../model/select-session'
import { focusSessionNow } from '../../model/session-view/input-focus'
import { isExpanded, toggleExpanded } from '../workspaces/folded'
import { SidebarSearchInput } from './search-field'
import { type SearchResults, SidebarSearchResults, useSearchResults } from './search-results'

/** The search field, and what it finds in place of the list as soon as it holds something. */
export function SidebarSearch({ query }: { query: string }) {
  const results = useSearchResults(query)
  return (
    <>
      <SidebarSearchInput query={query} onSubmit={() => openTopSearchResult(results)} />
      {query.trim() && <SidebarSearchResults query={query} results={results} />}
    </>
  )
}

/** The first project stands for its first session. */
function openTopSearchResult({ projects, sessions }: SearchResults): void {
  const [project] = projects
  const session: SessionEntry['session'] | undefined = project ? project.sessions[0] : sessions[0]?.session
  const workspace = project ?? sessions[0]?.workspace
  if (workspace && session) {
    flushSync(() => chooseSession(workspace.id, session.id))
    // The next letter is for the session, however soon it comes.
    focusSessionNow(session.id)
  } else if (project && !isExpanded(project.id)) toggleExpanded(project.id)
}
