// Asks Orvane's Control API: api GET /v1/sessions, api POST /v1/sessions '{"path": …}'
import { readFileSync } from 'node:fs'

const [method, path, body] = process.argv.slice(2)
const { url, token } = JSON.parse(readFileSync(`${process.env.ORVANE_HOME}/control-api.json`, 'utf8'))
const answer = await fetch(url + path, {
  method,
  body,
  headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
})
console.log(JSON.stringify(await answer.json(), null, 2))
