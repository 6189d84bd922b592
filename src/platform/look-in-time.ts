/**
 * What a look at a path of the person's finds; null when there is no answer, as from a network disk that is gone. The application
 * knows how to look there without being held up.
 */
export type LookInTime = <Found>(path: string, look: () => Promise<Found>) => Promise<Found | null>

/** For paths that surely answer. */
export const lookAnyTime: LookInTime = (_, look) => look()
