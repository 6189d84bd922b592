/*
 * Holds the schema properties of the session labels in two wordings, one for opening a session and
 * one for changing it later. The table is keyed by LabelName, so a new label does not compile
 * until both wordings exist.
 */
import { eachLabel, type LabelName } from '../../../../shared/records/labels'
import { SESSION_WORK_ROLES } from '../../../../shared/records/session-roles'
import { type Property, texts, word } from './tool'

/** How agents write each label: on a session that they open, and later. */
const ARGUMENTS: Readonly<Record<LabelName, Readonly<Record<'opening' | 'later', Property>>>> = {
  role: {
    opening: word(
      SESSION_WORK_ROLES,
      'What the session is for: lead hands out work, work is one piece of work, talk is where a person talks, watch watches other sessions.',
    ),
    later: {
      type: ['string', 'null'],
      enum: [...SESSION_WORK_ROLES, null],
      description: 'lead · work · talk · watch, or null to clear.',
    },
  },
  tags: {
    opening: texts(
      'Free words shown beside the name, such as the batch or the project. The name itself stays a summary of the work, without a role or batch in front.',
    ),
    later: texts('The new tag list.'),
  },
}

/**
 * Meant to be spread into a tool's arguments. The names carry no asterisk there, so tool() leaves
 * the labels out of required.
 */
export const labelArguments = (when: 'opening' | 'later') =>
  eachLabel(name => ARGUMENTS[name][when]) as Record<LabelName, Property>
