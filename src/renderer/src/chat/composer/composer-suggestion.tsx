/*
 * A quiet button that passes a press to onUse; preventing the default of the mouse press leaves
 * the keyboard where it is, and the Tab it names has to be handled by its owner.
 */
import { Button } from '../../ui/button'
import { Key } from '../../ui/marks/labels'
import styles from './composer-suggestion.module.css'

interface ComposerSuggestionProps {
  text: string
  touch: boolean
  onUse(): void
}

/** Takes what the agent proposes as the next message. */
export const ComposerSuggestion = ({ text, touch, onUse }: ComposerSuggestionProps) => (
  <Button
    kind="quiet"
    size="small"
    className={styles.use}
    title={`Use the suggestion: ${text}`}
    onMouseDown={event => event.preventDefault()}
    onClick={onUse}
  >
    {touch ? (
      'Use'
    ) : (
      <>
        <Key>Tab</Key> to use
      </>
    )}
  </Button>
)
