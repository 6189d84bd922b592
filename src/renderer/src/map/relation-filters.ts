/*
 * Defines the relation filters and remembers the chosen filter and sort order in local storage.
 * Both are read through `stored`, which accepts only values that are still among the choices.
 */
import type { RelationPart } from '../../../shared/organisation/related-parts'
import { RELATED_ORDERS, type RelatedOrder } from '../../../shared/organisation/session-tree'
import { readStorage, writeStorage } from '../ui/local-storage'

/**
 * The order matters: `RelationFilter` draws its buttons in it and steps through it with the arrow
 * keys.
 */
export const RELATION_FILTERS: readonly { key: RelationPart; label: string; hint: string }[] = [
  { key: 'all', label: 'All', hint: 'Every related session' },
  {
    key: 'above',
    label: 'Above',
    hint: 'Sessions above this one: what opened it, and what opened that',
  },
  { key: 'beside', label: 'Beside', hint: 'Sessions under the same session as this one' },
  { key: 'below', label: 'Below', hint: 'Sessions under this one, with their own children' },
  {
    key: 'also',
    label: 'Also related',
    hint: 'Related to this session, but the tree places them under another session (a session dragged onto a row by hand sits only there)',
  },
]

/**
 * Renaming either key makes a choice that was saved before go unread, and the default applies
 * again.
 */
const FILTER_KEY = 'orvane.related.filter'
const ORDER_KEY = 'orvane.related.order'

/**
 * Storage can hold nothing, or a word that is no choice. Looking the value up instead of casting
 * it keeps the result within `Key`: a stored `sideways` matches no filter, so
 * `storedRelationFilter` gives `all`.
 */
const stored = <Key extends string>(storageKey: string, choices: readonly { key: Key }[], otherwise: Key) => {
  const value = readStorage(storageKey)
  return choices.find(({ key }) => key === value)?.key ?? otherwise
}

export const storedRelationFilter = (): RelationPart => stored(FILTER_KEY, RELATION_FILTERS, 'all')
export const storeRelationFilter = (filter: RelationPart) => writeStorage(FILTER_KEY, filter)
export const storedRelatedOrder = (): RelatedOrder => stored(ORDER_KEY, RELATED_ORDERS, 'newest')
export const storeRelatedOrder = (order: RelatedOrder) => writeStorage(ORDER_KEY, order)
