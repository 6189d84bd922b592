/*
 * Lists the sessions around one in sections: below, above, beside and also related. The tree
 * arrives already sorted into these parts. This code turns each entry's depth into an indent,
 * picks the sections that the filter asks for, and hands each entry to `RelatedSessionRow` with
 * its peek, its tick and whether it can be removed. The callbacks pass through unchanged, so the
 * parent owns the selection and the relations.
 */
import { Play } from 'lucide-react'
import type { RelationPart } from '../../../../shared/organisation/related-parts'
import type { RelatedSession, SessionTree } from '../../../../shared/organisation/session-tree'
import type { Peeks } from '../../session-parts/peek/peeks'
import styles from './related-list.module.css'
import { type RelatedRowActions, RelatedSessionRow } from './related-session-row'

/**
 * `all` is a filter but not a section, so the tables below have no entry for it. Code that looks
 * something up by filter must rule it out first.
 */
type Group = Exclude<RelationPart, 'all'>

const GROUPS: Readonly<Record<Group, { title: string; hint: string; emptyText: string }>> = {
  below: {
    title: 'Below this session',
    hint: 'Its agent opened them or started working in them, or they were dragged onto it or added here by hand. Their own children follow, indented.',
    emptyText: 'Nothing below this session: it has not opened a session, and none was dropped on it.',
  },
  above: {
    title: 'Above this session',
    hint: 'An agent there opened this session or started working in it, or this session was dragged onto it by hand. Farthest first.',
    emptyText: 'Nothing above this session: no session opened it or had it dropped on it.',
  },
  beside: {
    title: 'Beside this session',
    hint: 'Under the same session as this one.',
    emptyText: 'Nothing beside this session: no other session sits under the same one.',
  },
  also: {
    title: 'Also related',
    hint: 'Related to this session, but the tree places them under another session: a session dragged onto a row by hand sits only there.',
    emptyText: 'Nothing else: every session related to this one sits above, beside or below it.',
  },
}

interface RelationTreeProps extends RelatedRowActions {
  tree: SessionTree
  ownerName: string
  peeks: Peeks
  selected: readonly string[]
  selectionFull: boolean
  /** The sessions with a relation of their own to the one in the middle. */
  pairedIds: ReadonlySet<string>
  filter: RelationPart
  /** Something else says already why there is nothing. */
  hideEmptyNote: boolean
}

/** The sessions around one, by where they stand. */
export function RelationTree({ tree, ownerName, filter, hideEmptyNote, ...props }: RelationTreeProps) {
  // The 0 is for a session with nothing above it: `Math.max` without arguments gives -Infinity.
  const farthest = Math.max(0, ...tree.ancestors.map(({ depth }) => depth))
  // Depth counts away from the session in the middle, so the two directions need opposite sums.
  // Below, a child at depth 1 gets indent 0 and its own child at depth 2 gets 1. Above, with
  // ancestors at depths 3, 2 and 1, `farthest` is 3 and the indents are 0, 1 and 2, so the top one
  // stands leftmost. The order of the rows is the order in the tree; nothing is sorted here.
  const rows: Record<Group, readonly { entry: RelatedSession; indent: number }[]> = {
    below: tree.descendants.map(entry => ({ entry, indent: entry.depth - 1 })),
    above: tree.ancestors.map(entry => ({ entry, indent: farthest - entry.depth })),
    beside: tree.siblings.map(entry => ({ entry, indent: 0 })),
    also: tree.other.map(entry => ({ entry, indent: 0 })),
  }
  // The session's own line is drawn inside the `beside` section. Under `all` it appears even
  // without siblings, to mark the place between the others; under `beside` it would stand alone
  // above the empty note, so it needs at least one sibling.
  const hasOwner = filter === 'all' || (filter === 'beside' && tree.siblings.length > 0)
  const listed = filter === 'all' ? (['below', 'above', 'beside', 'also'] as const) : [filter]
  // Ruling out `all` comes first because `rows` and `GROUPS` have no such key, and reading
  // `length` there would throw. Under `all`, empty sections just lose their heading and no note is
  // shown.
  const isEmpty = filter !== 'all' && !hideEmptyNote && rows[filter].length === 0
  return (
    <>
      {isEmpty && <p className={styles.none}>{GROUPS[filter].emptyText}</p>}
      {listed.map(group => (
        <section key={group}>
          {group === 'beside' && hasOwner && (
            <div className={styles.self}>
              <Play size={10} fill="currentColor" aria-hidden />
              <b className="truncate">{ownerName}</b> (this session)
            </div>
          )}
          {rows[group].length > 0 && (
            <h3 className={styles.group} title={GROUPS[group].hint}>
              {GROUPS[group].title}
            </h3>
          )}
          {rows[group].map(({ entry, indent }) => (
            <RelatedSessionRow
              key={entry.session.id}
              entry={entry}
              indent={indent}
              peek={props.peeks.get(entry.session.id)}
              selected={props.selected.includes(entry.session.id)}
              selectionFull={props.selectionFull}
              isPaired={props.pairedIds.has(entry.session.id)}
              onToggle={props.onToggle}
              onShow={props.onShow}
              onRemove={props.onRemove}
              onCopyId={props.onCopyId}
            />
          ))}
        </section>
      ))}
    </>
  )
}
