/*
 * A toolbar button and its menu narrow the sidebar's sessions by a role, a tag or both. The filter
 * lives in the stored view: button and menu draw from it, and choices go back through
 * `changeView`. Each choice sends both halves, with the other one carried over, and choosing what
 * is already checked clears that half. Whether the menu is open is local to the button.
 */
import { ListFilter } from 'lucide-react'
import { useState } from 'react'
import { SESSION_WORK_ROLE_LABELS, SESSION_WORK_ROLES } from '../../../../shared/records/session-roles'
import { IconButton } from '../../ui/button'
import { SUBMENU_ATTRIBUTE } from '../../ui/layers/close-on-outside'
import { Menu, MenuHeading, MenuItem, MenuNote, MenuRule } from '../../ui/layers/menu'
import { type MenuPoint, menuPointBelow } from '../../ui/layers/menu-point'
import { SessionRoleIcon } from '../../ui/marks/session-role-icon'
import { changeView, type LabelFilter, NO_LABELS, useStoredView } from '../sidebar-view'
import styles from './toolbar.module.css'

const MAX_LISTED_TAGS = 12

export const isFiltering = ({ role, tag }: LabelFilter) => role !== null || tag !== null

const setFilter = (labels: LabelFilter) => changeView({ labels })

/** The chosen tag is always among them. */
export function listedTags(chosen: string | null, known: readonly string[]): string[] {
  // The chosen tag goes first so that the cut at the end can't drop it, and the `Set` then removes
  // its second copy. With `bug` chosen and `ui`, `bug`, `api` known, the result is `bug`, `ui`,
  // `api`.
  return [...new Set(chosen === null ? known : [chosen, ...known])].slice(0, MAX_LISTED_TAGS)
}

/** Narrows the list to sessions with a role or a tag. */
export function SessionLabelFilterButton({ knownTags }: { knownTags: readonly string[] }) {
  const filter = useStoredView(view => view.labels)
  // One value says both whether the menu is open and where: null means closed.
  const [at, setAt] = useState<MenuPoint | null>(null)
  const isActive = isFiltering(filter)
  // Parts that aren't set are filtered out before joining, so a role alone shows no separator and
  // a tag alone reads like `#bug`.
  const label = [
    filter.role && SESSION_WORK_ROLE_LABELS[filter.role],
    filter.tag !== null && `#${filter.tag}`,
  ]
    .filter(Boolean)
    .join(' · ')
  return (
    <>
      <IconButton
        size="small"
        className={isActive ? styles.lit : undefined}
        title={isActive ? `Showing ${label} — click to change` : 'Filter by role or tag'}
        aria-label={isActive ? `Filter: ${label}` : 'Filter by role or tag'}
        aria-haspopup="menu"
        aria-expanded={at !== null}
        // A press on it closes the menu by its own click, not as one outside.
        {...{ [SUBMENU_ATTRIBUTE]: 'label-filter' }}
        onClick={event => setAt(at ? null : menuPointBelow(event))}
      >
        <ListFilter size={14} />
        {isActive && <span className={styles.filterDot} />}
      </IconButton>
      {at && <FilterMenu at={at} filter={filter} knownTags={knownTags} onClose={() => setAt(null)} />}
    </>
  )
}

interface FilterMenuProps {
  at: MenuPoint
  filter: LabelFilter
  knownTags: readonly string[]
  onClose(): void
}

/** It stays open while roles and tags are tried out. */
function FilterMenu({ at, filter, knownTags, onClose }: FilterMenuProps) {
  const { role, tag } = filter
  const tags = listedTags(tag, knownTags)
  return (
    <Menu kind="label-filter" label="Filter by role or tag" at={at} width={176} onClose={onClose}>
      <MenuHeading>Role</MenuHeading>
      {SESSION_WORK_ROLES.map(each => (
        <MenuItem
          key={each}
          stays
          icon={<SessionRoleIcon role={each} />}
          checked={each === role}
          onChoose={() => setFilter({ tag, role: each === role ? null : each })}
        >
          {SESSION_WORK_ROLE_LABELS[each]}
        </MenuItem>
      ))}
      <MenuRule />
      <MenuHeading>Tag</MenuHeading>
      {tags.length === 0 && <MenuNote>No tags yet — right-click a session › Edit Tags…</MenuNote>}
      {tags.map(each => {
        // Case is ignored, so a chosen `Bug` also checks a listed `bug`, and a press there clears
        // the tag instead of setting it. With no tag chosen the right side is undefined, which
        // equals no listed tag.
        const isPicked = each.toLowerCase() === tag?.toLowerCase()
        return (
          <MenuItem
            key={each}
            stays
            checked={isPicked}
            onChoose={() => setFilter({ role, tag: isPicked ? null : each })}
          >
            #{each}
          </MenuItem>
        )
      })}
      <MenuRule />
      <MenuItem disabled={!isFiltering(filter)} onChoose={() => setFilter(NO_LABELS)}>
        Clear filter
      </MenuItem>
    </Menu>
  )
}
