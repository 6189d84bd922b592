/** The test of a search field: whether a text holds every word of the query, in any order and any case. */
export function wordSearch(query: string): (text: string) => boolean {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  return text => {
    const lowered = text.toLowerCase()
    return words.every(word => lowered.includes(word))
  }
}
