/*
 * Shows the files of a git status in sections by what happened to them, with buttons to stage or
 * unstage one file or a whole section. ChangedFiles reads the status from the panel's store, turns
 * its path lists into rows and gives them to Section, which draws a FileRow for each. Clicks go
 * out to the git steps and nothing is changed here; the sections follow when the store holds a new
 * status. The one piece of local state is the open context menu, which ChangedFiles keeps for all
 * the rows.
 */
import {
  ArrowLeftRight,
  Check,
  CheckCheck,
  CircleCheck,
  CodeXml,
  Copy,
  FilePen,
  FilePlus,
  FileText,
  FolderX,
  GitMerge,
  type LucideIcon,
  RefreshCw,
  Trash2,
  TriangleAlert,
  X,
} from 'lucide-react'
import { type MouseEvent, type ReactNode, useMemo, useState } from 'react'
import { openFileInEditor } from '../../open-outside'
import { Button, IconButton } from '../../ui/button'
import { classes } from '../../ui/classes'
import { copyText } from '../../ui/copying'
import { Menu, MenuItem } from '../../ui/layers/menu'
import { type MenuPoint, menuPointOf } from '../../ui/layers/menu-point'
import { LongList } from '../../ui/long-list'
import { showToast } from '../../ui/notices/toast'
import { useOnePress } from '../../ui/one-press'
import { PathWords } from '../../ui/path-words'
import { Banner } from '../../ui/places'
import { inNextRow, useKeptKeyboard } from '../../ui/rows/kept-keyboard'
import { type ChangeKind, stagedChanges, unstagedFiles } from './file-sections'
import styles from './git-panel.module.css'
import {
  handleStage,
  handleStageAll,
  handleStageAllChanges,
  handleStageResolved,
  handleUnstage,
  handleUnstageAll,
} from './git-steps'
import { History } from './history'
import { isPanelBusy, usePanel } from './panel-state'

interface Row {
  path: string
  /** Before it was renamed. */
  from?: string
  /**
   * Does more than pick a look: a conflict gives the row's button its own style, and a deleted
   * file loses the menu item that opens it.
   */
  kind: ChangeKind | 'conflict' | 'untracked'
  Icon: LucideIcon
}

/**
 * Keeps the row itself and not its index, so a list that changes while the menu is open can't make
 * it point at another file.
 */
interface OpenMenu {
  at: MenuPoint
  row: Row
}

/**
 * Typed by ChangeKind, so a new kind doesn't compile until it has an icon.
 */
const STAGED_ICONS: Readonly<Record<ChangeKind, LucideIcon>> = {
  modified: FilePen,
  added: FilePlus,
  deleted: Trash2,
  renamed: ArrowLeftRight,
}

/**
 * For the lists in which all the files share one kind and icon. The staged list mixes kinds and
 * gets its icons one by one.
 */
const rowsOf = (paths: readonly string[], kind: Row['kind'], Icon: LucideIcon): Row[] =>
  paths.map(path => ({ path, kind, Icon }))

/** The part of the panel that scrolls. */
export function ChangedFiles() {
  const status = usePanel(panel => panel.status)
  const isBusy = usePanel(isPanelBusy)
  const hasFailed = usePanel(panel => panel.error !== null)
  const [menu, setMenu] = useState<OpenMenu | null>(null)
  const keyboard = useKeptKeyboard(inNextRow('[data-file]'))
  const onePress = useOnePress<HTMLDivElement>()
  // Worked out again only when the status changes, not when a menu opens or the panel becomes
  // busy. Null as long as there is no status.
  const lists = useMemo(
    () =>
      status && {
        ...unstagedFiles(status),
        staged: stagedChanges(status).map(change => ({ ...change, Icon: STAGED_ICONS[change.kind] })),
      },
    [status],
  )
  // Without a status there are three cases: busy shows the loading note, a failure leaves the
  // place empty, and otherwise the folder is said not to be a git repository.
  if (!status || !lists) {
    return (
      <div className={styles.scroll}>
        {isBusy ? (
          <Nothing icon={<RefreshCw size={24} className="turning" />}>Loading...</Nothing>
        ) : (
          // Else it has been said why nothing is shown.
          !hasFailed && <Nothing icon={<FolderX size={24} />}>Not a git repository</Nothing>
        )}
      </div>
    )
  }

  const { modified, untracked, conflicted, isMerging } = status
  // Only whether the sum is 0 matters, so it does no harm that an unstaged modified file is
  // counted twice, once in lists.count and once in modified. Conflicts are added because
  // lists.count leaves them out.
  const isClean = lists.staged.length + lists.count + modified.length + conflicted.length === 0
  const openMenu = (event: MouseEvent, row: Row) => setMenu({ at: menuPointOf(event), row })
  // What the sections of unstaged files have in common. It is spread first in each of them, so
  // that a later prop wins: Conflicts puts its own onRow and rowTitle over these.
  const stage = { onRow: handleStage, rowTitle: 'Stage', onMenu: openMenu }
  // The negative tabIndex lets the container take focus from code without becoming a tab stop. Of
  // the two spreads the later wins, so a handler named in both would come from onePress.
  return (
    <div className={styles.scroll} tabIndex={-1} {...keyboard} {...onePress}>
      {lists.count > 0 && (
        <Button
          size="small"
          className={styles.stageAll}
          icon={<CheckCheck size={14} />}
          disabled={isBusy}
          onClick={handleStageAllChanges}
        >
          Stage All Changes ({lists.count})
        </Button>
      )}
      {isMerging && (
        <div className={styles.merge}>
          <Banner tone="warning" mark={<GitMerge size={14} color="var(--warning)" />}>
            <b>Merge in Progress</b>
            {conflicted.length > 0
              ? 'Resolve conflicts, stage files, then commit to complete the merge.'
              : 'All conflicts resolved! Stage changes and commit to complete the merge.'}
          </Banner>
        </div>
      )}
      <Section
        {...stage}
        title="Conflicts"
        tone="conflict"
        Icon={TriangleAlert}
        rows={rowsOf(conflicted, 'conflict', TriangleAlert)}
        onRow={path => handleStageResolved([path])}
        rowTitle="Mark as resolved"
        all="Stage All (Resolved)"
        onAll={() => handleStageResolved(conflicted)}
        note="Edit files to resolve conflicts, then click ✓ to mark as resolved."
      />
      <Section
        title="Staged Changes"
        rows={lists.staged}
        rowTitle="Unstage"
        isStaged
        all="Unstage All"
        onAll={handleUnstageAll}
        onRow={handleUnstage}
        onMenu={openMenu}
      />
      <Section
        {...stage}
        title="Changes"
        rows={rowsOf(modified, 'modified', FileText)}
        onAll={() => handleStageAll(modified)}
      />
      <Section
        {...stage}
        title="Deleted"
        tone="deleted"
        Icon={Trash2}
        rows={rowsOf(lists.deleted, 'deleted', Trash2)}
        onAll={() => handleStageAll(lists.deleted)}
      />
      <Section
        {...stage}
        title="Created"
        tone="added"
        Icon={FilePlus}
        rows={rowsOf(lists.created, 'added', FilePlus)}
        onAll={() => handleStageAll(lists.created)}
      />
      <Section
        {...stage}
        title="Untracked"
        rows={rowsOf(untracked, 'untracked', FileText)}
        onAll={() => handleStageAll(untracked)}
      />
      <History />
      {isClean && <Nothing icon={<CircleCheck size={28} color="var(--success)" />}>No changes</Nothing>}
      {menu && <FileMenu {...menu} top={status.top} onClose={() => setMenu(null)} />}
    </div>
  )
}

/**
 * The status role lets screen readers announce the text when it appears in place of the files.
 */
const Nothing = ({ icon, children }: { icon: ReactNode; children: ReactNode }) => (
  <p className={styles.nothing} role="status">
    {icon}
    {children}
  </p>
)

interface SectionProps {
  title: string
  /**
   * Colours the heading only; the rows carry their own kind.
   */
  tone?: Row['kind']
  Icon?: LucideIcon
  rows: readonly Row[]
  /** What the button of each row does. */
  rowTitle: string
  isStaged?: boolean
  /**
   * The words on the button that acts on the whole section; Stage All when left out.
   */
  all?: string
  note?: string
  onAll(): void
  /**
   * Gets the path alone, while onMenu gets the whole row because the menu also needs its kind.
   */
  onRow(path: string): void
  onMenu(event: MouseEvent, row: Row): void
}

const ROW_HEIGHT = 28

/**
 * An empty section draws nothing, so ChangedFiles can list all of them without checking first. The
 * props not named here are the ones that FileRow needs, and they pass through untouched.
 */
function Section({ title, tone, Icon, rows, all = 'Stage All', note, onAll, ...row }: SectionProps) {
  if (rows.length === 0) return null
  return (
    <section className={styles.files} aria-label={title}>
      <h3 className={styles.heading} data-change={tone}>
        {Icon && <Icon size={12} />}
        {title} ({rows.length})
        <Button kind="quiet" size="small" onClick={onAll}>
          {all}
        </Button>
      </h3>
      <LongList rowHeight={ROW_HEIGHT} count={rows.length}>
        {index => <FileRow key={rows[index]!.path} row={rows[index]!} {...row} />}
      </LongList>
      {note && <p className={styles.note}>{note}</p>}
    </section>
  )
}

/**
 * Picked from SectionProps so that what Section passes through and what FileRow expects can't
 * drift apart.
 */
type FileRowProps = Pick<SectionProps, 'rowTitle' | 'isStaged' | 'onRow' | 'onMenu'> & { row: Row }

/**
 * A renamed file shows both names, the old one first, in the row and in its tooltip. The button's
 * label includes the path, because the title alone would read the same on every row of a section.
 * A cross stands for unstaging and a check for staging or resolving.
 */
function FileRow({ row, rowTitle, isStaged = false, onRow, onMenu }: FileRowProps) {
  const { path, from, kind, Icon } = row
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu key opens it from the row's button
    <div
      className={classes(styles.file, kind === 'deleted' && styles.gone)}
      data-file
      data-change={kind}
      title={from === undefined ? path : `${from} → ${path}`}
      onContextMenu={event => onMenu(event, row)}
    >
      <Icon size={14} />
      <span className={styles.names}>
        {from !== undefined && (
          <>
            <PathWords path={from} />→
          </>
        )}
        <PathWords path={path} />
      </span>
      <span className={styles.over}>
        <IconButton
          size="tiny"
          title={rowTitle}
          aria-label={`${rowTitle}: ${path}`}
          className={kind === 'conflict' ? styles.resolve : undefined}
          onClick={() => onRow(path)}
        >
          {isStaged ? <X size={14} /> : <Check size={14} />}
        </IconButton>
      </span>
    </div>
  )
}

/**
 * The paths in a status are relative to the top of the repository, so top is put before them:
 * /repo and src/a.ts give /repo/src/a.ts. A deleted file can't be opened, but its path can still
 * be copied.
 */
function FileMenu({ at, row, top, onClose }: OpenMenu & { top: string; onClose(): void }) {
  const copy = async () => {
    const isCopied = await copyText(`${top}/${row.path}`, 'path')
    // copyText tells of failure through its result, so it has to be looked at here for the person
    // to hear of it.
    if (!isCopied) showToast({ tone: 'failed', text: 'The path could not be copied.' })
  }
  return (
    <Menu kind="file" label={row.path} at={at} width={168} onClose={onClose}>
      {row.kind !== 'deleted' && (
        <MenuItem
          icon={<CodeXml size={14} />}
          onChoose={() => openFileInEditor({ path: `${top}/${row.path}` }, top)}
        >
          Open in Editor
        </MenuItem>
      )}
      <MenuItem icon={<Copy size={14} />} onChoose={copy}>
        Copy Path
      </MenuItem>
    </Menu>
  )
}
