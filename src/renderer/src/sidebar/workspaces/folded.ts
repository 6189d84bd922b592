/*
 * Keeps which workspace and worktree rows are folded in one store, with a copy in storage that is
 * read back when the module loads. Changes run through setExpandedWorkspaces, which updates both;
 * toggleExpanded and openUp only work out which rows should be open and hand it over as a
 * predicate.
 */
import { useMemo } from 'react'
import { create } from 'zustand'
import { findWorkspace } from '../../../../shared/records/lists'
import type { Workspace } from '../../../../shared/records/workspaces'
import { handleSetFoldersExpanded } from '../../model/edits/folders'
import { readModel, useWindow } from '../../model/model'
import { readStoredIds, writeStorage } from '../../ui/local-storage'

const STORAGE_KEY = 'sidebar-folded-workspaces'

/**
 * The workspaces and worktrees that are folded. The open ones aren't kept, so that a new workspace starts open, with
 * its first session in sight.
 */
const useFolded = create<{ ids: ReadonlySet<string> }>(() => ({ ids: new Set(readStoredIds(STORAGE_KEY)) }))

export const isExpanded = (workspaceId: string) => !useFolded.getState().ids.has(workspaceId)

export const useIsExpanded = (workspaceId: string) => useFolded(({ ids }) => !ids.has(workspaceId))

export function useExpandedWorkspaces(): ReadonlySet<string> {
  const workspaces = useWindow(model => model.workspaces)
  const folded = useFolded(({ ids }) => ids)
  return useMemo(
    () => new Set(workspaces.map(({ id }) => id).filter(id => !folded.has(id))),
    [workspaces, folded],
  )
}

/**
 * Folded ids are gathered afresh from the workspaces in the model, so an id whose workspace is
 * gone drops out of the store and the storage at the next change.
 */
export function setExpandedWorkspaces(isExpanded: (workspaceId: string) => boolean): void {
  const folded = readModel()
    .workspaces.map(({ id }) => id)
    .filter(id => !isExpanded(id))
  useFolded.setState({ ids: new Set(folded) })
  writeStorage(STORAGE_KEY, JSON.stringify(folded))
}

export function toggleExpanded(workspaceId: string): void {
  const { ids } = useFolded.getState()
  // The named row flips and the others stay: with only a folded, toggling a opens it (true ===
  // true), while an open b stays open (false === false).
  setExpandedWorkspaces(id => ids.has(id) === (id === workspaceId))
}

/** Unfolds whatever hides the rows in a workspace. */
export function openUp(workspace: Workspace): void {
  const { workspaces, folders } = readModel()
  const { ids } = useFolded.getState()
  const top = findWorkspace(workspaces, workspace.parentWorkspaceId ?? null) ?? workspace
  setExpandedWorkspaces(id => id === workspace.id || id === top.id || !ids.has(id))
  const folder = folders.find(folder => folder.id === top.folderId && !folder.isExpanded)
  // A pinned workspace is listed outside its folder, so the folder doesn't hide it and can stay
  // folded.
  if (folder && !top.isPinned) void handleSetFoldersExpanded([folder.id], true)
}
