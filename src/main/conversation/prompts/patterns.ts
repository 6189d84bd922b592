/** How Claude Code and Codex word and draw their dialogs. Rows are tested trimmed unless it says otherwise. */

/** For whole screens, on which a narrow terminal breaks the rows. */
export const MENU_MARKERS = new RegExp(
  [
    'Enter to confirm',
    'Enter to select',
    'Esc to (?:cancel|close|go back|clear)',
    'trust this folder',
    'Do you trust the contents of this directory',
    'Press enter to continue',
    'Do you want to (?:proceed|make|create|allow|run)',
    'Would you like to (?:run|make|apply|proceed)',
    'Ready to submit your answers\\?',
    'tab to add notes',
    'written up a plan',
    'Select memory to edit',
    'Choose the text style',
    'Select login method:',
  ]
    .join('|')
    .replaceAll(' ', '\\s+'),
  'i',
)
export const FOOTER =
  /Enter to confirm|Enter to select|Esc to cancel|to navigate|Tab to amend|Press enter to continue|tab to add notes|ctrl[+-]g to edit/i
export const ENTER_TO_CONFIRM = /Enter to confirm/i

export const HIGHLIGHTED = /^[❯›>]\s*/
export const CHECKBOX = /^(?:\[[ x✔✓]\]|[☐☑☒◯◉●○])\s/i
/** Mark, label. */
export const CHECKBOX_LABEL = /^\[([ xX✔✓])\]\s+(\S.*)$/
export const CUSTOM_OPTION = /^Type something(?: else)?\.?$/i
/** Glyph, label. */
export const SUBMIT_ROW = /^([❯›>])?\s*(Next|Submit)$/

/** How many options a list doesn't show. */
export const MORE_OPTIONS = /^\+(\d+) more options?$/

export const SEPARATOR = /^[─━╌┄┈-]{6,}$/
export const DIVIDER = /^[\s╭╮╰╯├┤┬┴┼─━═╌▔]+$/
export const TRAILING_RULE = /^[─━╌]{8,}/
export const BOX_BORDER = /[│┃╭╮╰╯┌┐└┘]/g

/** Says how much of a dialog is above the screen. */
export const MORE_ABOVE = /^↑ \d+ more lines?$/

export const ENDS_ASKING = /[?？]$/

export const PERMISSION = /^Do you want to\b/i

/** The first question of a new Claude Code. The next one leads to the browser, and goes on in the terminal. */
export const STYLE_QUESTION = /^Choose the text style/
export const LOGIN_QUESTION = /^Select login method:/

export const REVIEW_QUESTION = /^Ready to submit your answers\?$/i
export const REVIEW_HEADING = /^Review your answers$/i
/** For whole screens. */
export const REVIEW_HEADING_ROW = /^\s*Review your answers\s*$/im
export const REVIEW_SUBMIT_ROW = /^\s*[❯›>]?\s*1\.\s+Submit answers\s*$/m
export const REVIEW_OPTIONS = ['Submit answers', 'Cancel']

export const PLAN_QUESTION = /written up a plan and is ready to execute/i
export const SHORT_PLAN_QUESTION = /^Would you like to proceed\?$/i
/** The row on which it begins, however it wraps. */
export const PLAN_QUESTION_START = /^(?:Claude has written|Would you like to proceed\?)/i
export const PLAN_CUSTOM = /^(?:Type here to )?tell Claude what to change$/i
export const PLAN_FOOTER = /ctrl[+-]g to edit|Esc to/i
export const PLAN_HEADING = /^Ready to code\?$/i
export const PLAN_INTRODUCTION = /^Here is Claude's plan:?$/i

export const CODEX_APPROVAL = /^Would you like to (?:run|make|apply)\b/i
export const CODEX_HINT = /^Press enter to confirm or esc to cancel$/i
export const CODEX_KEY_SUFFIX = /\s\((y|p|a|n|esc)\)$/i
export const CODEX_ASK_HINT = /tab to add notes.*enter to submit (?:answer|all).*esc to interrupt/i
export const CODEX_ASK_PROGRESS = /^Question (\d+)\/(\d+)\b/
export const CODEX_ASK_CUSTOM = /^None of the above$/i

export const MCP_HEADER_START = /^MCP server\b/
export const MCP_HEADER_END = /requests your input$/i
/** Two glyphs. */
export const MCP_CHOICE = /^([❯›>])?\s*Accept\s{2,}([❯›>])?\s*Decline$/

/** Drawn beside the first option; tested on a whole row. */
export const PREVIEW_BOX_TOP = /^\s*[❯›>]?\s*\d{1,2}\.\s+\S.*\s{2,}┌─{6,}┐\s*$/
export const PREVIEW_BOX_BOTTOM = /└─{6,}┘\s*$/
export const PREVIEW_EDGE = /\s{2,}(?=[│┌└])|^\s*(?=[│┌└])/
export const PREVIEW_NOTES = /\s{2,}Notes:|^\s*Notes:/
