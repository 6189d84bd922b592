/*
 * Shows one plugin preview and reports the person's choice through two callbacks; it installs
 * nothing itself. The caller owns the preview, the busy flag and the error, so after a refusal the
 * same dialog stays up with the reason beside its buttons. An update that brings a diff shows the
 * changes first and leaves the file list folded, while a null diff leaves out that section and
 * opens the list. Warnings, the server entry, file paths and the diff pass through showInvisible
 * before they are drawn.
 */
import { FileText, Puzzle, TriangleAlert } from 'lucide-react'
import type { PluginInstallPreview } from '../../../../shared/plugins/install'
import { showInvisible } from '../../../../shared/text/invisible'
import { Button } from '../../ui/button'
import { Dialog, DialogButtons, DialogTitle } from '../../ui/layers/dialog'
import { Fold } from './fold'
import styles from './install-dialog.module.css'
import { shortCommit, sizeOf, sourceLine } from './plugin-words'

interface PluginInstallDialogProps {
  preview: PluginInstallPreview
  /** The person has agreed, and it is being done. */
  busy: boolean
  /** Why it could not be done. */
  error: string | null
  /**
   * Neither callback can be reached from here while busy is true: both buttons are disabled and
   * dismissing does nothing. This keeps a preview from being cancelled in the dialog while its
   * approval is still under way.
   */
  onApprove(): void
  onCancel(): void
}

/** What would run, where it comes from and what it may do, before the person agrees. */
export function PluginInstallDialog({ preview, busy, error, onApprove, onCancel }: PluginInstallDialogProps) {
  // An empty diff is not the same as null: it still gets its section, and the files stay folded.
  const { kind, manifest, source, files, totalBytes, previousCommit, diff, diffTruncated, warnings } = preview
  // Used for the label, the title and the main button; the warnings line uses kind itself, as in
  // "1 warning — read before you install".
  const verb = kind === 'install' ? 'Install' : 'Update'
  const from = sourceLine(source)
  return (
    <Dialog
      label={`${verb} ${manifest.name}`}
      className={styles.dialog}
      ignoresPressBeside
      onDismiss={() => busy || onCancel()}
    >
      <header className={styles.head}>
        <span className={styles.mark}>
          <Puzzle size={16} />
        </span>
        <DialogTitle>
          {verb} {manifest.name} <span className={styles.version}>{manifest.version}</span>
        </DialogTitle>
        <p className="truncate" title={from}>
          <code>{manifest.id}</code> · {from}
          {previousCommit && ` · from ${shortCommit(previousCommit)}`}
        </p>
      </header>
      <div className={styles.body}>
        {manifest.description && <p className={styles.description}>{manifest.description}</p>}
        <div className={styles.warnings}>
          <Fold
            icon={<TriangleAlert size={14} />}
            head={`${warnings.length} ${warnings.length === 1 ? 'warning' : 'warnings'} — read before you ${kind}`}
          >
            <ul>
              {warnings.map(warning => (
                <li key={warning}>
                  <TriangleAlert size={14} />
                  {showInvisible(warning)}
                </li>
              ))}
            </ul>
          </Fold>
        </div>
        <dl className={styles.facts}>
          <div>
            <dt>Server:</dt>
            <dd>{showInvisible(manifest.server ?? 'none')}</dd>
          </div>
          <div>
            <dt>Panel:</dt>
            <dd>{manifest.panel?.title ?? 'none'}</dd>
          </div>
          <div>
            <dt>@ menu:</dt>
            <dd>{manifest.mentions?.title ?? 'none'}</dd>
          </div>
        </dl>
        {diff !== null && (
          <section>
            <h3>Changes since your commit{diffTruncated && ' (cut — read the rest in the repository)'}</h3>
            <Changes diff={diff} />
          </section>
        )}
        <section>
          <Fold startsOpen={diff === null} head={`${files.length} files · ${sizeOf(totalBytes)}`}>
            <ul className={styles.files}>
              {files.map(({ path, size }) => (
                <li key={path}>
                  <FileText size={14} />
                  <span className="truncate">{showInvisible(path)}</span>
                  <span>{sizeOf(size)}</span>
                </li>
              ))}
            </ul>
          </Fold>
        </section>
      </div>
      <DialogButtons
        note={
          error && (
            <span className={`truncate ${styles.error}`} title={error} role="alert">
              {error}
            </span>
          )
        }
      >
        <Button data-autofocus disabled={busy} onClick={onCancel}>
          Cancel
        </Button>
        <Button kind="primary" disabled={busy} onClick={onApprove}>
          {busy ? 'Working…' : verb}
        </Button>
      </DialogButtons>
    </Dialog>
  )
}

/**
 * Splitting takes the line breaks away, so each span puts its own back; without them the lines
 * would run together inside the pre. The kind of each line goes into data-kind for the styles to
 * use.
 */
const Changes = ({ diff }: { diff: string }) => (
  // biome-ignore lint/a11y/noNoninteractiveTabindex: keys scroll it
  <pre className={styles.changes} tabIndex={0}>
    {showInvisible(diff)
      .split('\n')
      .map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: lines of a text that never changes
        <span key={index} data-kind={kindOf(line)}>
          {line}
          {'\n'}
        </span>
      ))}
  </pre>
)

/**
 * Sorts a diff line by its first characters. "+const a" is added and "-const a" is removed;
 * context lines and hunk headers starting with "@@" give undefined, which leaves the data-kind
 * attribute out.
 */
export function kindOf(line: string): 'added' | 'removed' | undefined {
  // The file headers "+++ b/x" and "--- a/x" start with the same signs but are not changes, so the
  // longer prefix is ruled out first.
  if (line.startsWith('+') && !line.startsWith('+++')) return 'added'
  return line.startsWith('-') && !line.startsWith('---') ? 'removed' : undefined
}
