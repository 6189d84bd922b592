import { Button } from '../../ui/button'
import { Keys } from '../../ui/marks/labels'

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
    title={`Use the suggestion: ${text}`}
    onMouseDown={event => event.preventDefault()}
    onClick={onUse}
  >
    {touch ? (
      'Use'
    ) : (
      <>
        <Keys>Tab</Keys> to use
      </>
    )}
  </Button>
)
