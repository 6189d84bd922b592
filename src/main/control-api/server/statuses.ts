/*
 * Gives each refusal its HTTP status. The table is written by status for reading and turned round
 * once, at load, for looking up by code. The class of a refusal goes before its code.
 */
import type { Refusal } from '../../refusal'
import { Conflict } from '../conflict'

/** How HTTP numbers refusals. All others say that it can't be done as things stand now. */
const CODES: Readonly<Record<number, readonly string[]>> = {
  400: [
    'bad_account',
    'bad_cwd',
    'bad_json',
    'bad_key',
    'bad_name',
    'bad_path',
    'bad_remote',
    'bad_request',
    'bad_role',
    'bad_target',
    'invalid_id',
    'invalid_request',
    'session_required',
  ],
  401: ['revoked', 'unauthorized'],
  403: ['added_by_user', 'forbidden_host', 'forbidden_origin', 'not_ai_registered'],
  404: [
    'actions_off',
    'checklist_not_found',
    'conversation_not_found',
    'cron_not_found',
    'folder_not_found',
    'item_not_found',
    'no_conversation',
    'no_route',
    'not_configured',
    'not_found',
    'queue_item_not_found',
    'queue_not_found',
    'template_not_found',
    'unknown_host',
    'unknown_session',
    'workspace_not_found',
  ],
  413: ['too_large'],
  500: ['failed', 'read_failed'],
  502: ['action_failed', 'status_command_failed'],
  503: ['unavailable'],
}

/**
 * Object keys are strings, so '404' has to become a number again. A code belongs under one status
 * only, for the later entry would replace the earlier.
 */
const STATUSES = new Map(
  Object.entries(CODES).flatMap(([status, codes]) => codes.map(code => [code, Number(status)] as const)),
)

const CONFLICT = 409

export function statusOf(refusal: Refusal): number {
  // 'no_conversation' gives 404 as a plain Refusal but 409 as a Conflict; an unlisted code such as
  // 'turn_changed' gives 409 either way.
  return refusal instanceof Conflict ? CONFLICT : (STATUSES.get(refusal.code) ?? CONFLICT)
}
