/*
 * A path field without a state of its own: typing and the folder dialog both end in the same
 * onChange, and whether the text names a folder isn't checked here.
 */
import { FolderOpen } from 'lucide-react'
import { IconButton } from '../ui/button'
import { TextField } from '../ui/field'
import { FieldLine } from './rows'

interface FolderFieldProps {
  label: string
  placeholder: string
  /** Empty for none. */
  path: string
  onChange(path: string): void
}

/** A folder, to be typed or chosen. */
export function FolderField({ label, placeholder, path, onChange }: FolderFieldProps) {
  const browse = async () => {
    const folder = await window.api.selectDirectory().catch(error => {
      console.error('[Settings] No folder could be chosen:', error)
      return null
    })
    // A failed dialog has become null above, and null, like an empty answer, leaves the typed path
    // as it was.
    if (folder) onChange(folder)
  }
  return (
    <FieldLine>
      <TextField
        size="small"
        aria-label={label}
        placeholder={placeholder}
        value={path}
        onChange={({ target }) => onChange(target.value)}
      />
      <IconButton title="Browse folder" onClick={browse}>
        <FolderOpen size={16} />
      </IconButton>
    </FieldLine>
  )
}
