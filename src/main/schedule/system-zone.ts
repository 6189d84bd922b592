const isChosen = process.env['TZ'] !== undefined

/**
 * Node.js keeps the time zone that it began with until somebody touches TZ. Setting it would pin the zone in every new
 * shell; deleting it has the system's read anew. Whoever started Orvane with a zone keeps that.
 */
export function readSystemZone(): void {
  if (!isChosen) delete process.env['TZ']
}
