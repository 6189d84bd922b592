import { PHONE_MAX_DOC_STORE_BYTES } from '../../../../shared/phone/documents'

const STORE_PREFIX = 'phone-doc-store:'
const STORE_INDEX = 'phone-doc-store-index'
const STORE_DOCUMENTS = 50

type Store = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>

/** Each page of a folder keeps a state of its own. */
export const docStoreKey = (folderKey: string, page: string) => `${folderKey}:${page.normalize('NFC')}`

/** Empty when nothing is kept. */
export function readDocStore(key: string, storage: Store = localStorage): string {
  try {
    return storage.getItem(STORE_PREFIX + key) ?? ''
  } catch {
    return ''
  }
}

/** Keeps what a page wants to find again, for those that were written last. Answers whether it is kept. */
export function keepDocStore(key: string, value: string, storage: Store = localStorage): boolean {
  if (new TextEncoder().encode(value).length > PHONE_MAX_DOC_STORE_BYTES) return false
  try {
    storage.setItem(STORE_PREFIX + key, value)
    const known: string[] = JSON.parse(storage.getItem(STORE_INDEX) ?? '[]')
    const keys = [key, ...known.filter(other => other !== key)]
    for (const old of keys.splice(STORE_DOCUMENTS)) storage.removeItem(STORE_PREFIX + old)
    storage.setItem(STORE_INDEX, JSON.stringify(keys))
    return true
  } catch {
    return false
  }
}
