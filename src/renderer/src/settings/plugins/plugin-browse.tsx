/*
 * Searches for listed plugins and offers each result for installation. Opening the block,
 * submitting the form or changing the order starts a search through useSearch, which holds the
 * answer and decides whether a late one still counts. While a search runs, a note stands in place
 * of the results; then come the count line and the rows, or the error message. A row hands its
 * repository to onInstall and itself shows only a refusal, since showing the preview is left to
 * the owner of that callback.
 */
import { Search, Star } from 'lucide-react'
import { type FormEvent, useRef, useState } from 'react'
import { GITHUB_WEB_HOST, type PluginPreviewAnswer } from '../../../../shared/plugins/install'
import {
  GITHUB_API_BASE,
  PLUGIN_BROWSE_QUERY_MAX,
  PLUGIN_BROWSE_TOPIC,
  type PluginSearchAnswer,
  type PluginSearchItem,
  type PluginSearchOrder,
} from '../../../../shared/plugins/search'
import { Button } from '../../ui/button'
import { Select } from '../../ui/layers/select'
import { GitHubMark } from '../../ui/marks/github-mark'
import { Chip } from '../../ui/marks/labels'
import { PreviewMark } from '../../ui/marks/preview-mark'
import { Entries, Entry } from '../entry'
import { BlockTitle, Lead } from '../rows'
import { ClearingField } from './clearing-field'
import styles from './plugins.module.css'

const SORTS: readonly { value: PluginSearchOrder; label: string }[] = [
  { value: 'stars', label: 'Most stars' },
  { value: 'updated', label: 'Recently updated' },
]

interface PluginBrowseProps {
  /** Their repositories, in small letters. */
  installed: ReadonlySet<string>
  /**
   * The row awaits this and has no catch, so it must resolve even on failure, with a refused
   * answer. A rejection would leave the button at "Reading…".
   */
  onInstall(repo: string): Promise<PluginPreviewAnswer>
}

/** Finds plugins that their authors have listed. Nobody is asked before the person opens it. */
export function PluginBrowse({ installed, onInstall }: PluginBrowseProps) {
  const [isOpen, setIsOpen] = useState(false)
  // The query and the order live here and not in the form, so they survive hiding the block and
  // are used again when it is opened.
  const [query, setQuery] = useState('')
  const [order, setOrder] = useState<PluginSearchOrder>('stars')
  const search = useSearch()
  const toggle = () => {
    setIsOpen(!isOpen)
    // isOpen is still the value from before the click: true means the block is closing, so a
    // pending search is given up. Opening searches at once, even with an empty query.
    if (isOpen) search.forget()
    else search.run(query, order)
  }
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    search.run(query, order)
  }
  return (
    <>
      <BlockTitle
        action={
          <Button
            kind="quiet"
            size="small"
            icon={!isOpen && <Search size={14} />}
            aria-expanded={isOpen}
            onClick={toggle}
          >
            {isOpen ? 'Hide' : 'Find plugins'}
          </Button>
        }
      >
        <PreviewMark>Browse</PreviewMark>
      </BlockTitle>
      <Lead>
        Public GitHub repositories tagged <span className={styles.mono}>{PLUGIN_BROWSE_TOPIC}</span>. Their
        authors list them; nobody reviews them. Opening this or searching asks {new URL(GITHUB_API_BASE).host}
        , without signing in.
      </Lead>
      {isOpen && (
        <>
          <form className={styles.line} onSubmit={submit}>
            <ClearingField
              aria-label="Words to search for"
              placeholder="Words to search for (optional)"
              maxLength={PLUGIN_BROWSE_QUERY_MAX}
              value={query}
              onChange={setQuery}
            />
            <Select
              label="Order"
              size="small"
              width={156}
              choices={SORTS}
              value={order}
              onChange={next => {
                setOrder(next)
                // Passes next because order still holds the old choice in this render; the setter
                // takes effect in the following one.
                search.run(query, next)
              }}
            />
            <Button type="submit" aria-busy={search.isRunning}>
              Search
            </Button>
          </form>
          <Found answer={search.answer} isSearching={search.isRunning} />
          {!search.isRunning && search.answer?.status === 'ok' && (
            <Entries>
              {search.answer.items.map(item => (
                <BrowseRow
                  key={item.repo}
                  item={item}
                  installed={installed.has(item.repo.toLowerCase())}
                  onInstall={onInstall}
                />
              ))}
            </Entries>
          )}
        </>
      )}
    </>
  )
}

function Found({ answer, isSearching }: { answer: PluginSearchAnswer | null; isSearching: boolean }) {
  // Comes first because the answer of the previous search is kept while a new one runs, and would
  // otherwise be shown as if it belonged to the new words.
  if (isSearching) return <p className={styles.note}>Searching GitHub…</p>
  if (!answer) return null
  if (answer.status === 'error') return <p className={styles.careful}>{answer.message}</p>
  return <p className={styles.note}>{countLine(answer)}</p>
}

/**
 * With a total of 120 and 30 items this gives "120 found — showing 30."; with 12 of 12 just "12
 * found.". The hint about an incomplete list is added even when nothing was found.
 */
export function countLine({ total, items, incomplete }: PluginSearchAnswer & { status: 'ok' }): string {
  const shown = total > items.length ? ` — showing ${items.length}` : ''
  const found = total === 0 ? 'No plugins found.' : `${total} found${shown}.`
  return incomplete ? `${found} GitHub says this list may be incomplete.` : found
}

/** Only the newest search counts. The same one isn't asked twice at a time. */
function useSearch() {
  const [answer, setAnswer] = useState<PluginSearchAnswer | null>(null)
  const [isRunning, setIsRunning] = useState(false)
  // The key of the search under way, or null. It is a ref because run must see the current value
  // at once, not the one from its render.
  const running = useRef<string | null>(null)
  // Goes up with each search begun and each forget. A search may write its result only while its
  // own number is still the latest.
  const ticket = useRef(0)
  const run = async (query: string, order: PluginSearchOrder) => {
    // The order comes first and contains no line break, so two different searches cannot share a
    // key.
    const key = `${order}\n${query}`
    if (running.current === key) return
    running.current = key
    // If search 1 answers after search 2 has begun, 1 is no longer the latest number. It then
    // returns before touching anything, so the running state of search 2 stays as it is.
    const own = ++ticket.current
    setIsRunning(true)
    const found = await window.api.browsePlugins(query, order).catch(error => {
      console.error('[plugins] the search failed:', error)
      return null
    })
    if (own !== ticket.current) return
    if (found) setAnswer(found)
    // Frees the key, so the same words can be searched again once this search is over.
    running.current = null
    setIsRunning(false)
  }
  const forget = () => {
    // The call itself is not stopped. Raising the number makes its answer fail the check in run,
    // and clearing the key lets the same search start afresh when the block is reopened.
    ticket.current++
    running.current = null
    setIsRunning(false)
  }
  return { answer, isRunning, run, forget }
}

interface BrowseRowProps {
  item: PluginSearchItem
  /**
   * Looked up by the repository in small letters, so a difference in case does not offer an
   * installed plugin again.
   */
  installed: boolean
  onInstall: PluginBrowseProps['onInstall']
}

function BrowseRow({ item, installed, onInstall }: BrowseRowProps) {
  const { repo, owner, name, description, stars, pushedAt, archived } = item
  const [isReading, setIsReading] = useState(false)
  const [note, setNote] = useState<string | null>(null)
  const install = async () => {
    // Takes away the refusal of an earlier try before the new one begins.
    setNote(null)
    setIsReading(true)
    const answer = await onInstall(repo)
    // Other outcomes need no words here: a preview that could be made is shown by whoever gave
    // onInstall.
    if (answer.status === 'refused') setNote(answer.message)
    setIsReading(false)
  }
  return (
    <Entry
      icon={<GitHubMark size={16} />}
      name={name}
      beside={
        <>
          <span className={styles.faint}>{owner}</span>
          <Chip title="Listed by its author with a GitHub topic. Nobody has reviewed it.">Not reviewed</Chip>
          {archived && <Chip tone="careful">Archived</Chip>}
        </>
      }
      control={
        installed ? (
          <Chip tone="good">Installed</Chip>
        ) : (
          <Button
            size="small"
            title="Clone it, pin one commit and show what it would run — nothing is kept until you approve"
            disabled={isReading}
            onClick={install}
          >
            {isReading ? 'Reading…' : 'Install…'}
          </Button>
        )
      }
    >
      {description && <span>{description}</span>}
      <span className={styles.facts}>
        <span>
          <Star size={12} />
          {stars}
        </span>
        {pushedAt && <span>pushed {new Date(pushedAt).toLocaleDateString()}</span>}
        <code className="truncate">
          {GITHUB_WEB_HOST}/{repo}
        </code>
      </span>
      {note && <span className={styles.bad}>{note}</span>}
    </Entry>
  )
}
