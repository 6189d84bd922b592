import { DOCUMENT_SANDBOX } from '../../shared/documents'

/** A page from others reaches the files below its base address, the origins that the person has agreed to, and nothing else. */
export function documentPolicy(
  base: string,
  more: readonly string[],
  network: readonly string[] = [],
  scripts = "'unsafe-inline'",
): string {
  return [
    `sandbox ${DOCUMENT_SANDBOX}`,
    "default-src 'none'",
    `script-src ${scripts} ${base}`,
    `style-src 'unsafe-inline' ${base}`,
    ['img-src data: blob:', base, ...network].join(' '),
    `media-src data: blob: ${base}`,
    `font-src data: ${base}`,
    `connect-src ${network.join(' ') || "'none'"}`,
    "form-action 'none'",
    "base-uri 'none'",
    "object-src 'none'",
    "frame-src 'none'",
    ...more,
  ].join('; ')
}
