import type { WebglAddon } from '@xterm/addon-webgl'
import type { Terminal } from '@xterm/xterm'
import { readStorage, writeStorage } from '../ui/local-storage'
import { shareStyles } from './shared-styles'

/** A browser keeps 16 drawing contexts for all windows of a page's process and takes the oldest away after that. */
const MAX_GPU_TERMINALS = 8

/** Whether the graphics processor was fast at the last start. */
const STORAGE_KEY = 'fast-gpu'
const ASK_AGAIN_AFTER_MS = 10_000

interface GpuTerminal {
  addon: WebglAddon
  isShown: boolean
}

/** The longest shown or hidden first. */
const terminals = new Map<Terminal, GpuTerminal>()
/** On screen, and waiting for the drawing to be loaded. */
const waiting = new Set<Terminal>()
let isFast: boolean | undefined
let Addon: typeof WebglAddon | undefined

/** To be waited for before the first terminal is drawn, which would change its looks otherwise. */
export async function loadGpuDrawing(): Promise<void> {
  isFast ??= wasFastGpu() ?? undefined
  if (isFast) await loadAddon()
}

/** Few starts need it, and all others are quicker without. */
async function loadAddon(): Promise<void> {
  try {
    Addon ??= (await import('@xterm/addon-webgl')).WebglAddon
  } catch (error) {
    console.error('[Terminal] The emulator goes on drawing by itself:', error)
    isFast = false
  }
}

/**
 * Draws a terminal that comes on screen with the graphics processor where there is one. Otherwise, and for more
 * terminals than fit, the emulator's own drawing serves.
 */
export function drawWithGpu(terminal: Terminal): void {
  const known = terminals.get(terminal)
  if (known) {
    terminals.delete(terminal)
    terminals.set(terminal, { ...known, isShown: true })
    return
  }
  isFast ??= noteGpu()
  if (!isFast) return
  if (!Addon) {
    waiting.add(terminal)
    void loadAddon().then(() => waiting.delete(terminal) && drawWithGpu(terminal))
    return
  }
  if (!makeRoom()) return
  const addon = new Addon()
  try {
    terminal.loadAddon(addon)
  } catch {
    // The emulator goes on drawing by itself.
    addon.dispose()
    isFast = false
    return
  }
  terminals.set(terminal, { addon, isShown: true })
  addon.onContextLoss(() => endGpuDrawing(terminal))
}

/** A hidden terminal keeps its context, ready to be shown, until another needs it. */
export function noteHidden(terminal: Terminal): void {
  waiting.delete(terminal)
  const known = terminals.get(terminal)
  if (known) known.isShown = false
}

export function endGpuDrawing(terminal: Terminal): void {
  waiting.delete(terminal)
  const known = terminals.get(terminal)
  terminals.delete(terminal)
  if (!known) return
  known.addon.dispose()
  shareStyles(terminal, known.isShown)
}

function makeRoom(): boolean {
  if (terminals.size < MAX_GPU_TERMINALS) return true
  const [hidden] = [...terminals].find(([, { isShown }]) => !isShown) ?? []
  if (hidden) endGpuDrawing(hidden)
  return hidden !== undefined
}

/** To ask the graphics processor takes so long that the first terminal doesn't wait for it when it has been asked before. */
function wasFastGpu(): boolean | null {
  const known = readStorage(STORAGE_KEY)
  if (known === null) return null
  setTimeout(() => requestIdleCallback(noteGpu), ASK_AGAIN_AFTER_MS)
  return known === 'true'
}

function noteGpu(): boolean {
  isFast = hasFastGpu()
  writeStorage(STORAGE_KEY, String(isFast))
  return isFast
}

/** Without a real graphics processor the same drawing runs on the main one, slower than the emulator's own. */
function hasFastGpu(): boolean {
  const context = document
    .createElement('canvas')
    .getContext('webgl2', { failIfMajorPerformanceCaveat: true })
  const info = context?.getExtension('WEBGL_debug_renderer_info')
  const device = info && context?.getParameter(info.UNMASKED_RENDERER_WEBGL)
  context?.getExtension('WEBGL_lose_context')?.loseContext()
  // Not every browser counts these as slow.
  return context !== null && !/swiftshader|llvmpipe|software/i.test(String(device))
}
