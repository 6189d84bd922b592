/*
 * Draws the logo of an agent as a single filled SVG path. The agent's kind picks an entry from a
 * constant table, which gives the path and, where needed, a colour and a fill rule; the component
 * adds the defaults and scales the result to the requested size.
 */
import type { AgentKind } from '../../../../shared/agents'

interface Outline {
  /** On a grid of 24 by 24. */
  path: string
  /** In place of the colour of the text around it. */
  color?: string
  /** An outline within another one is a hole. */
  hasHoles?: true
}

/**
 * Keyed by every agent kind, so a kind without an outline fails to compile. Paths must stay within
 * 0 to 24 on both axes, or the view box cuts them off.
 */
const OUTLINES: Readonly<Record<AgentKind, Outline>> = {
  claude: {
    color: 'var(--agent-claude)',
    path: 'M12.5 11.31L22.02 12.55A0.85 0.85 0 0 1 21.78 14.23L12.29 12.8ZM12.78 11.66L19.3 16.62A0.85 0.85 0 0 1 18.25 17.96L11.85 12.84ZM12.85 12.09L16.46 20.77A0.85 0.85 0 0 1 14.88 21.4L11.45 12.65ZM12.69 12.5L11.6 20.93A0.85 0.85 0 0 1 9.92 20.7L11.2 12.29ZM12.34 12.78L6.45 20.48A0.85 0.85 0 0 1 5.11 19.44L11.16 11.85ZM11.91 12.85L4.25 16.05A0.85 0.85 0 0 1 3.62 14.47L11.35 11.45ZM11.5 12.69L2.38 11.51A0.85 0.85 0 0 1 2.61 9.82L11.71 11.2ZM11.22 12.34L4.38 7.13A0.85 0.85 0 0 1 5.43 5.79L12.15 11.16ZM11.15 11.91L7.47 3.05A0.85 0.85 0 0 1 9.04 2.41L12.55 11.35ZM11.31 11.5L12.34 3.46A0.85 0.85 0 0 1 14.02 3.7L12.8 11.71ZM11.66 11.22L17.43 3.68A0.85 0.85 0 0 1 18.76 4.72L12.84 12.15ZM12.09 11.15L19.84 7.92A0.85 0.85 0 0 1 20.48 9.49L12.65 12.55Z',
  },
  codex: {
    path: 'M17 6.6L17 17.4A5 5 0 0 1 7 17.4L7 6.6A5 5 0 0 1 17 6.6ZM15.3 6.6A3.3 3.3 0 0 0 8.7 6.6L8.7 17.4A3.3 3.3 0 0 0 15.3 17.4ZM19.18 13.63L9.82 19.03A5 5 0 0 1 4.82 10.37L14.18 4.97A5 5 0 0 1 19.18 13.63ZM18.33 12.16A3.3 3.3 0 0 0 15.03 6.44L5.67 11.84A3.3 3.3 0 0 0 8.97 17.56ZM14.18 19.03L4.82 13.63A5 5 0 0 1 9.82 4.97L19.18 10.37A5 5 0 0 1 14.18 19.03ZM15.03 17.56A3.3 3.3 0 0 0 18.33 11.84L8.97 6.44A3.3 3.3 0 0 0 5.67 12.16Z',
  },
  agy: {
    path: 'M12 2.5C14.2 2.5 15.2 4.2 15.9 6.2L20.4 19.3C20.9 20.8 20 21.5 18.9 21.5C17.6 21.5 17 20.8 16.5 19.7C15.4 17.2 14 15.6 12 15.6C10 15.6 8.6 17.2 7.5 19.7C7 20.8 6.4 21.5 5.1 21.5C4 21.5 3.1 20.8 3.6 19.3L8.1 6.2C8.8 4.2 9.8 2.5 12 2.5Z',
  },
  opencode: { path: 'M4 2H20V22H4ZM8 6V18H16V6Z', hasHoles: true },
}

interface AgentLogoProps {
  agent: AgentKind
  /**
   * Width and height alike: at 12, one unit of the grid is half a pixel.
   */
  size: number
  className?: string
}

/** Decoration beside the agent's name. */
export function AgentLogo({ agent, size, className = '' }: AgentLogoProps) {
  // Without a colour the path follows the surrounding text. With holes, even-odd filling leaves a
  // point empty when two outlines enclose it: in opencode, 12,12 lies in both rectangles and stays
  // clear, while 6,12 lies in the outer one only and is filled. The others use nonzero, which
  // keeps the overlapping rays of claude solid at the centre.
  const { path, color = 'currentColor', hasHoles } = OUTLINES[agent]
  return (
    <svg
      className={className}
      data-agent-logo={agent}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill={color}
      fillRule={hasHoles ? 'evenodd' : 'nonzero'}
      aria-hidden="true"
    >
      <path d={path} />
    </svg>
  )
}
