import { DOCUMENT_SANDBOX } from '../../shared/documents'

/** A document reaches the files below its base address and nothing else. */
export function documentPolicy(base: string, more: readonly string[]): string {
  return [
    `sandbox ${DOCUMENT_SANDBOX}`,
    "default-src 'none'",
    `script-src 'unsafe-inline' ${base}`,
    `style-src 'unsafe-inline' ${base}`,
    `img-src data: blob: ${base}`,
    `media-src data: blob: ${base}`,
    `font-src data: ${base}`,
    "connect-src 'none'",
    "form-action 'none'",
    "base-uri 'none'",
    "object-src 'none'",
    "frame-src 'none'",
    ...more,
  ].join('; ')
}
