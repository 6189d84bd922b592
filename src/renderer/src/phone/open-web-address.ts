/** In a tab of its own, which learns nothing of this page. */
export function openWebAddress(url: string): void {
  if (/^(?:https?|mailto):/i.test(url)) window.open(url, '_blank', 'noopener,noreferrer')
}
