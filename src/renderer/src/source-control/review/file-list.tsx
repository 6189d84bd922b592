/*
 * Lists the changed files of the review and selects one on a click. The files and the selection
 * come from the review store, and selectFile writes the choice back there. LongList asks for rows
 * by index, and each becomes a button with icon, name, counts and folder.
 */
import { ArrowLeftRight, FileDiff, FileMinus, FilePlus, type LucideIcon } from 'lucide-react'
import type { DiffFile } from '../../../../shared/source-control/review'
import { showInvisible } from '../../../../shared/text/invisible'
import { LongList } from '../../ui/long-list'
import { splitPath } from '../../ui/split-path'
import { Counts } from './counts'
import styles from './review-dialog.module.css'
import { selectFile, useReview } from './review-state'

const ICONS: Readonly<Record<DiffFile['status'], LucideIcon>> = {
  modified: FileDiff,
  added: FilePlus,
  deleted: FileMinus,
  renamed: ArrowLeftRight,
}

/**
 * One height, in pixels, for all rows, so the row's style has to keep to it.
 */
const ROW_HEIGHT = 44

export function FileList() {
  const files = useReview(review => review.summary?.files)
  const selectedPath = useReview(review => review.selectedPath)
  const isLoading = useReview(review => review.isLoading)
  const hasFailed = useReview(review => review.error !== null)
  if (!files || files.length === 0) {
    // After a failure the words stay empty: “No changes” would be untrue.
    const words = isLoading ? 'Loading changes…' : hasFailed ? '' : 'No changes to review.'
    return <p className={`${styles.files} ${styles.remark}`}>{words}</p>
  }
  return (
    <nav className={styles.files} aria-label="Changed files">
      <LongList count={files.length} rowHeight={ROW_HEIGHT}>
        {index => {
          const file = files[index]!
          return <FileButton key={file.path} file={file} isSelected={file.path === selectedPath} />
        }}
      </LongList>
    </nav>
  )
}

function FileButton({ file, isSelected }: { file: DiffFile; isSelected: boolean }) {
  const { path, status, binary, additions, deletions } = file
  // Invisible characters are made visible for display only. The selection uses the path as it is,
  // or it would match no file.
  const [folder, name] = splitPath(showInvisible(path))
  const Icon = ICONS[status]
  return (
    <button
      type="button"
      className={styles.file}
      data-status={status}
      aria-current={isSelected}
      title={path}
      onClick={() => selectFile(path)}
    >
      <Icon size={14} />
      <span className="truncate">{name}</span>
      {!binary && <Counts additions={additions} deletions={deletions} />}
      {folder && <small className="truncate">{folder.slice(0, -1)}</small>}
    </button>
  )
}
