// A paired phone, as far as its page asks the server for something.
import { randomUUID } from 'node:crypto'

export class Phone {
  /** Turns phones on, and pairs this one. */
  static async pair(page) {
    await page.evaluate(() => api.setPhoneEnabled(true))
    const { localUrl, pairing } = await page.evaluate(() => api.startPhonePairing('drive'))
    const phone = new Phone()
    phone.url = localUrl
    const response = await phone.request('POST', 'pair', { code: pairing.code, label: 'Phone' })
    phone.cookie = response.headers.get('set-cookie').split(';')[0]
    return phone
  }

  request(method, path, body) {
    return fetch(new URL(`/api/phone/${path}`, this.url), {
      method,
      headers: { 'content-type': 'application/json', ...(this.cookie && { cookie: this.cookie }) },
      body: body && JSON.stringify({ ...body, requestId: randomUUID() }),
    })
  }

  async ask(sessionId, what, body) {
    const response = await this.request('POST', `chat/${sessionId}/${what}`, body)
    return response.json()
  }

  async attach(sessionId, name, text) {
    const address = new URL(`/api/phone/chat/${sessionId}/attach`, this.url)
    address.search = new URLSearchParams({ name, requestId: randomUUID() })
    const response = await fetch(address, { method: 'POST', headers: { cookie: this.cookie }, body: text })
    return response.json()
  }
}
