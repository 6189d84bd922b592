/** A new line is compared with this many before it. */
const COMPARED_LINES = 5
const SHORTEST_LINE = 4

// Looks back so that a long run is tried once, not from each of its characters.
const TRAILING_RULE = /(?<![─━—_=])[─━—_=]+\s*$/

/** Lines that tell nobody what a terminal is doing: frames, prompts, progress bars and the agents' banners. */
const NOISE = [
  /^[_\-=─━·.•—]+$/,
  /[─━_\-=]{5,}/,
  /^[\s│┃|├┤└┘┌┐╭╮╯╰▮█▯░▒▓]+$/,
  /^\?\d+[lh]$/,
  /^[>$%#›»❯➜→]\s*$/,
  /bypass\s*permissions/i,
  /shift\+tab\s*(?:to\s+)?cycle/i,
  /MCP\s*server/i,
  /\/mcp\s+(?:for\s+)?info/i,
  /\/chrome\s+(?:for\s+)?info/i,
  /enabled\s*·\s*\//i,
  /for\s+info\s*$/i,
  /Claude\s*Code\s*v[\d.]+/i,
  /Opus\s*[\d.]+\s*·/i,
  /Sonnet\s*[\d.]+\s*·/i,
  /Claude\s*(?:Max|Pro|Free)/i,
  /^\*[▮█▯░▒▓\s]+\*/,
  /^cycle\)?$/i,
  /^\d+\s*$/,
]

/** The last lines of a screen that tell what its terminal is doing. */
export function previewLines(lines: readonly string[], count: number): string[] {
  const telling = lines.reduce(withLine, [])
  return telling.slice(Math.max(0, telling.length - count))
}

/** The lines with one more, if it tells something new. */
function withLine(lines: string[], text: string): string[] {
  if (isNoise(text.trim())) return lines
  const line = text.replace(TRAILING_RULE, '').trim()
  const isKnown = lines.slice(-COMPARED_LINES).some(kept => kept.includes(line) || line.includes(kept))
  return line.length < SHORTEST_LINE || isKnown ? lines : [...lines, line]
}

function isNoise(line: string): boolean {
  return line.length < SHORTEST_LINE || NOISE.some(pattern => pattern.test(line))
}
