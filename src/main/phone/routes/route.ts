import type { JsonRecord } from '../../disk/json-record'
import { failure, type Reply } from '../server/exchange'
import type { PhoneRequest } from '../server/phone-request'

export interface Route {
  method: 'GET' | 'POST'
  path: string
  /** A session's id follows the path. */
  ofSession?: true
  /** What a device that only watches can't do here, for the sentence that refuses it. */
  drivesTo?: string
  /** Larger bodies are refused in these words. */
  maxBytes?: { bytes: number; message: string }
  /** Answered also when the phone has lost its access meanwhile. */
  alwaysAnswers?: true
  answer(given: RouteInput): Reply | Promise<Reply>
}

export interface RouteInput extends PhoneRequest {
  /** Empty where none is given, or none that can be read. */
  sessionId: string
  /** Null for a body that is no JSON object. */
  body: JsonRecord | null
}

export const viewOnly = (drivesTo: string): Reply =>
  failure(403, 'view_only', `This device can only watch. Pair it again with "Can type" to ${drivesTo}.`)

export const ok = (body: object): Reply => ({ status: 200, body })

/** A part of a path; empty when its escapes make no sense, which names nothing. */
export function decodedSegment(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    return ''
  }
}
