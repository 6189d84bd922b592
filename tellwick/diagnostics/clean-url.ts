/** Names of query values that give access to something, without their signs. */
const CREDENTIAL_PARAMS = new Set([
  'accesskey',
  'accesstoken',
  'apikey',
  'apisecret',
  'auth',
  'authorization',
  'authtoken',
  'clientsecret',
  'code',
  'credential',
  'credentials',
  'idtoken',
  'jwt',
  'key',
  'password',
  'passwd',
  'privatekey',
  'pwd',
  'refreshtoken',
  'secret',
  'secretkey',
  'session',
  'sessionid',
  'sessiontoken',
  'sid',
  'sig',
  'signature',
  'token',
])
const CREDENTIAL_ENDING = /(token|secret|password|apikey)$/

/** An address without what gives access: no user information, no fragment, no credential in the query. */
export function sanitizeUrl(address: string): string {
  const [withoutFragment = ''] = address.split('#', 1)
  const [place = '', ...queries] = withoutFragment.split('?')
  const base = stripUserInfo(place)
  const query = queries.join('?')
  return query ? `${base}?${query.split('&').map(withoutCredential).join('&')}` : base
}

const stripUserInfo = (place: string) => place.replace(/(:\/\/)[^/]*@/, '$1')

function withoutCredential(pair: string): string {
  const [name = ''] = pair.split('=', 1)
  return name.length < pair.length && isCredentialParam(name) ? `${name}=REDACTED` : pair
}

function isCredentialParam(name: string): boolean {
  const folded = name.toLowerCase().replace(/[-_.]/g, '')
  return CREDENTIAL_PARAMS.has(folded) || CREDENTIAL_ENDING.test(folded)
}
