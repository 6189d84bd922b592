// Asks Orvane's Control API: api GET /v1/sessions, api POST /v1/sessions '{"path": …}'
import { askApi } from './orvane.mjs'

const { answer } = await askApi(...process.argv.slice(2))
console.log(JSON.stringify(answer, null, 2))
