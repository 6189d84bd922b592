import { MAX_IMAGE_BYTES, SIGNATURE_CHARS } from './pictures'
