import { memoryStorage, workingStorage } from '../storage'

/** Where somebody pointed, and what became of what they wrote there. */
export interface Marker {
  /** The report's `clientSubmissionId`. */
  id: string
  /** As fractions of the window. */
  x: number
  y: number
  selector: string | null
  comment: string
  status: 'sending' | 'pending' | 'done' | 'failed'
  at: string
}

type Area = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>

const MARKER_KEY_PREFIX = 'tellwick:markers:'
const PICKING_MODE_KEY = 'tellwick:picking-mode'
const MAX_MARKERS_PER_PATH = 50

/**
 * The markers of each page path, and whether picking is on: both outlive the page. Picking ends with its tab, or whoever
 * comes back the next day could press nothing.
 */
export class MarkerStore {
  constructor(
    /** With null, nothing is kept. */
    private readonly storage: Area | null = workingStorage() ?? memoryStorage(),
    private readonly tab: Area | null = storage && (workingStorage('sessionStorage') ?? memoryStorage()),
  ) {}

  isPickingActive = () => this.tab?.getItem(PICKING_MODE_KEY) === '1'

  setPickingActive(isActive: boolean): void {
    if (isActive) write(this.tab, PICKING_MODE_KEY, '1')
    else this.tab?.removeItem(PICKING_MODE_KEY)
  }

  list(path: string): Marker[] {
    try {
      const stored: unknown = JSON.parse(this.storage?.getItem(MARKER_KEY_PREFIX + path) ?? '[]')
      return Array.isArray(stored) ? stored.filter(isMarker) : []
    } catch {
      return []
    }
  }

  /** Answers the new list, which the page shows even when it can't be stored. */
  upsert(path: string, marker: Marker): Marker[] {
    const markers = this.list(path)
    const index = markers.findIndex(({ id }) => id === marker.id)
    const changed = index < 0 ? [...markers, marker] : markers.with(index, marker)
    return this.keep(path, changed.slice(-MAX_MARKERS_PER_PATH))
  }

  updateStatus(path: string, id: string, status: Marker['status']): Marker[] {
    const markers = this.list(path)
    const index = markers.findIndex(marker => marker.id === id)
    return index < 0 ? markers : this.keep(path, markers.with(index, { ...markers[index]!, status }))
  }

  remove(path: string, id: string): Marker[] {
    return this.keep(
      path,
      this.list(path).filter(marker => marker.id !== id),
    )
  }

  clear(path: string): void {
    this.storage?.removeItem(MARKER_KEY_PREFIX + path)
  }

  private keep(path: string, markers: Marker[]): Marker[] {
    write(this.storage, MARKER_KEY_PREFIX + path, JSON.stringify(markers))
    return markers
  }
}

function write(area: Area | null, key: string, value: string): void {
  try {
    area?.setItem(key, value)
  } catch {
    // Full: it lasts as long as the page.
  }
}

function isMarker(stored: Partial<Marker> | null): stored is Marker {
  return typeof stored?.id === 'string' && typeof stored.x === 'number' && typeof stored.y === 'number'
}
