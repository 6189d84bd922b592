import { Segments } from '../../ui/choices'

const CHOICES = [
  { value: 'preview', label: 'Preview' },
  { value: 'source', label: 'Source' },
] as const

interface SourceChoiceProps {
  source: boolean
  onChange(source: boolean): void
}

/** Whether a file is drawn as it is meant, or shown as its text. */
export const SourceChoice = ({ source, onChange }: SourceChoiceProps) => (
  <Segments
    label="Preview or source"
    choices={CHOICES}
    value={source ? 'source' : 'preview'}
    onChange={value => onChange(value === 'source')}
  />
)
