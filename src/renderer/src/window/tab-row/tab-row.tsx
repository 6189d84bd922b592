/*
 * Joins the open tab ids with the sessions in the workspaces and hands them, with the page tabs,
 * to the bar; with neither, it leaves an empty row as long as tabs are on.
 */
import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { findSession } from '../../../../shared/records/lists'
import { useWindow } from '../../model/model'
import { hasTabs, useSessionTabState } from '../../model/tabs/session-tabs'
import { Tabs } from '../../ui/tab'
import { SessionTabBar } from './session-tab-bar'

/** Between header and sessions: what is open, each a click away. */
export function TabRow() {
  const isOn = useWindow(hasTabs)
  const isCompact = useWindow(model => model.splitLayout !== null)
  const workspaces = useWindow(model => model.workspaces)
  const pages = useWindow(model => model.pageTabs)
  // The selector builds a new object each time; the shallow comparison keeps that from counting as
  // a change.
  const { ids, previewIds } = useSessionTabState(useShallow(({ ids, previewIds }) => ({ ids, previewIds })))
  const tabs = useMemo(
    () =>
      (isOn ? ids : []).flatMap(id => {
        // An id without a session gets no tab.
        const entry = findSession(workspaces, id)
        return entry ? [{ ...entry, isPreview: previewIds.includes(id) }] : []
      }),
    [isOn, ids, previewIds, workspaces],
  )
  if (tabs.length + pages.length > 0) return <SessionTabBar tabs={tabs} pages={pages} isCompact={isCompact} />
  // The sessions below don't move when the first tab opens.
  return isOn && <Tabs isCompact={isCompact} />
}
