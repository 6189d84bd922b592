import { Paperclip } from 'lucide-react'
import { useRef, useState } from 'react'
import { IconButton } from '../../ui/button'
import { bringsFiles, dropTarget } from '../../ui/drop-target'

type TakeFiles = (files: Iterable<File>) => void

/** Opens the system's choice of files. */
export function AttachButton({ onFiles }: { onFiles: TakeFiles }) {
  const picker = useRef<HTMLInputElement>(null)
  return (
    <>
      <IconButton
        title="Attach files (or paste / drop them)"
        aria-label="Attach files"
        // The message box keeps the keyboard.
        onMouseDown={event => event.preventDefault()}
        onClick={() => picker.current!.click()}
      >
        <Paperclip size={16} />
      </IconButton>
      <input
        ref={picker}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          onFiles([...(target.files ?? [])])
          // The same file can be picked again.
          target.value = ''
        }}
      />
    </>
  )
}

/** Whether files are being dragged over the element, and what it needs to take them. */
export function useFileDrop(onFiles: TakeFiles) {
  const [isDropping, setIsDropping] = useState(false)
  const target = dropTarget({
    accepts: bringsFiles,
    onOver: () => setIsDropping(true),
    onLeave: () => setIsDropping(false),
    onDrop: ({ dataTransfer }) => onFiles(dataTransfer.files),
    effect: 'copy',
  })
  return [isDropping, target] as const
}
