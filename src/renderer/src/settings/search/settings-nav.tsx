/*
 * Draws the side column of the settings: a search field over either all pages in their groups or
 * the pages and shortcuts that match. The query and the active page belong to the parent, which
 * gets every change through onQuery and onOpen. With each drawing the query runs through
 * findSettings and findShortcuts, and their results feed both the list and the Enter key. Long
 * results are cut short by FirstOf, whose unfolding lasts until the query changes. A pick hands on
 * a page and the title of a row, which the parent uses to show that row.
 */
import { type KeyboardEvent, type ReactNode, type RefObject, useState } from 'react'
import type { ShortcutBinding } from '../../../../shared/records/settings'
import { SHORTCUT_LABELS, type ShortcutAction, type ShortcutTable } from '../../shortcuts/bindings'
import { formatBinding } from '../../shortcuts/format'
import { SearchField } from '../../ui/field'
import { Keys } from '../../ui/marks/labels'
import { PreviewMark } from '../../ui/marks/preview-mark'
import { useKeptKeyboard } from '../../ui/rows/kept-keyboard'
import { CATEGORIES, CATEGORY_GROUPS, type Category, findCategory } from '../categories'
import { findSettings, findShortcuts, wordsOf } from './find-settings'
import styles from './settings-nav.module.css'

/**
 * The dialog matches key presses against this same value, so the hint in the field and the key
 * that works can't drift apart.
 */
export const SEARCH_KEY: ShortcutBinding = { key: 'F', modifiers: ['mod'], code: 'f' }
const SEARCH_KEYS = formatBinding(SEARCH_KEY)
const TITLES_SHOWN = 2
const SHORTCUTS_SHOWN = 3

interface SettingsNavProps {
  field: RefObject<HTMLInputElement | null>
  query: string
  onQuery(query: string): void
  active: Category
  /** Those of the copy that is edited. */
  shortcuts: ShortcutTable
  /** With the title of the row that was picked. */
  onOpen(category: Category, title?: string): void
  /** Under the pages. */
  children?: ReactNode
}

/** The search, and under it all pages or what was found on them. */
export function SettingsNav({
  field,
  query,
  onQuery,
  active,
  shortcuts,
  onOpen,
  children,
}: SettingsNavProps) {
  // Both searches find nothing while the query has no words, so with an empty field the list below
  // holds only the grouped pages.
  const settings = findSettings(query, CATEGORIES)
  const actions = findShortcuts(query)
  const keyboard = useKeptKeyboard(atSamePlace)
  const openShortcut = (action: ShortcutAction) =>
    onOpen(findCategory('keyboard'), SHORTCUT_LABELS[action].label)
  // Enter opens what stands first in the list: the first title of the first page found, or the
  // first shortcut if no page matches. An Enter that ends an input method's composition only
  // confirms the text, so it must not open anything.
  const openFirst = ({ key, nativeEvent }: KeyboardEvent) => {
    if (key !== 'Enter' || nativeEvent.isComposing) return
    if (settings[0]) onOpen(settings[0].category, settings[0].titles[0])
    else if (actions[0]) openShortcut(actions[0])
  }
  // Used for both lists. Among all pages it has no title, so a click opens the page at its top;
  // among results it gets the first match, so the click leads to that row.
  const button = (category: Category, title?: string) => (
    <button
      key={category.id}
      type="button"
      className={styles.category}
      aria-current={category === active ? 'page' : undefined}
      onClick={() => onOpen(category, title)}
    >
      <category.Icon size={14} />
      {category.isPreview ? <PreviewMark>{category.label}</PreviewMark> : category.label}
    </button>
  )

  return (
    <nav className={styles.nav} aria-label="Categories">
      <h2>Settings</h2>
      <SearchField
        ref={field}
        data-autofocus
        aria-label="Search settings"
        title={`Search settings (${SEARCH_KEYS})`}
        placeholder={`Search (${SEARCH_KEYS})`}
        clearTitle="Clear search"
        value={query}
        onChange={event => onQuery(event.target.value)}
        onClear={() => onQuery('')}
        onKeyDown={openFirst}
      />
      {/* What was unfolded belongs to the query. */}
      <div key={query} className={styles.list} {...keyboard}>
        {wordsOf(query).length === 0
          ? CATEGORY_GROUPS.map(({ label, categories }) => [
              <h3 key={label}>{label}</h3>,
              ...categories.map(category => button(category)),
            ])
          : settings.map(({ category, titles }) => (
              <section key={category.id}>
                {button(category, titles[0])}
                <FirstOf items={titles} count={TITLES_SHOWN}>
                  {title => (
                    <button
                      key={title}
                      type="button"
                      className={styles.match}
                      title={title}
                      onClick={() => onOpen(category, title)}
                    >
                      <span className="truncate">{title}</span>
                    </button>
                  )}
                </FirstOf>
              </section>
            ))}
        {actions.length > 0 && (
          <section className={styles.shortcuts}>
            <h3>Shortcuts</h3>
            <FirstOf items={actions} count={SHORTCUTS_SHOWN}>
              {action => (
                <ShortcutMatch
                  key={action}
                  action={action}
                  shortcuts={shortcuts}
                  onOpen={() => openShortcut(action)}
                />
              )}
            </FirstOf>
          </section>
        )}
        {wordsOf(query).length > 0 && settings.length + actions.length === 0 && (
          <p className={styles.nothing} role="status">
            No settings match
          </p>
        )}
      </div>
      {children}
    </nav>
  )
}

/** The first of those that a button has made appear takes its place. */
function atSamePlace(focused: HTMLElement, list: HTMLElement) {
  // The buttons are looked up anew on each call, because the pressed one is gone once the list is
  // whole. With two matches shown after a page's button, "+3 more" has index 3; afterwards index 3
  // is the third match, the first one that was hidden.
  const buttons = () => [...list.querySelectorAll<HTMLElement>('button')]
  const index = buttons().indexOf(focused)
  return () => buttons()[index]
}

interface FirstOfProps<Item> {
  items: readonly Item[]
  count: number
  children(item: Item): ReactNode
}

/** The others come by a button. */
function FirstOf<Item>({ items, count, children }: FirstOfProps<Item>) {
  const [isWhole, setIsWhole] = useState(false)
  // Five items with a count of 2 leave 3 hidden, so the slice ends at 2. With two items or fewer
  // nothing is hidden and no button is drawn.
  const hidden = isWhole ? 0 : Math.max(items.length - count, 0)
  return (
    <>
      {items.slice(0, items.length - hidden).map(children)}
      {hidden > 0 && (
        <button type="button" className={styles.more} onClick={() => setIsWhole(true)}>
          +{hidden} more
        </button>
      )}
    </>
  )
}

interface ShortcutMatchProps {
  action: ShortcutAction
  shortcuts: ShortcutTable
  onOpen(): void
}

/**
 * The tooltip carries the description, on a second line, as the row itself has room only for the
 * label and the keys.
 */
function ShortcutMatch({ action, shortcuts, onOpen }: ShortcutMatchProps) {
  const { label, description } = SHORTCUT_LABELS[action]
  const isSet = shortcuts[action].code !== ''
  const keys = isSet ? formatBinding(shortcuts[action]) : 'Not set'
  return (
    <button
      type="button"
      className={styles.match}
      title={`${label} (${keys})\n${description}`}
      onClick={onOpen}
    >
      <span className="truncate">{label}</span>
      <Keys>{isSet ? keys : <i>{keys}</i>}</Keys>
    </button>
  )
}
