import { readAsDataUrl } from '../ui/base64.ts'
import {
  MAX_IMAGE_BASE64_BYTES,
  MAX_IMAGE_RAW_BYTES,
  MAX_TOTAL_MEDIA_BYTES,
  SUPPORTED_IMAGE_TYPES,
} from './mediaLimits.ts'

/** Why an image was not taken: a text's key with its parameters. */
type ImageRefusal =
  | { key: 'composer.imageUnsupportedType'; type: string }
  | { key: 'composer.imageTooLarge'; mb: string }
  | { key: 'composer.imagesTotalTooLarge'; mb: string }

type ReadImage = { url: string } | { refusal: ImageRefusal }

/**
 * The images of a clipboard, unless its text is what was copied: spreadsheets add a picture of their cells. The plain text
 * beside a copied file is only its name.
 */
export function findPastedImages(clipboard: Pick<DataTransfer, 'files' | 'getData'>): File[] {
  const isText = ['text/plain', 'text/html'].every((type) => clipboard.getData(type).trim() !== '')
  return isText ? [] : [...clipboard.files].filter(({ type }) => type.startsWith('image/'))
}

/** Whether a file goes with the message as a picture. An SVG is a text to models. */
export function isImageFile({ type }: File): boolean {
  return type.startsWith('image/') && type !== 'image/svg+xml'
}

/** Reads those files that are images. Whatever is too large by itself is refused before it is read. */
export function readImages(files: readonly File[]): Promise<ReadImage[]> {
  return Promise.all(files.filter(({ type }) => type.startsWith('image/')).map(readImage))
}

/** Adds the images for which a message has room, and tells why the first of the others was refused. */
export function addImages(attached: readonly string[], read: readonly ReadImage[]) {
  const images = [...attached]
  let total = attached.reduce((sum, { length }) => sum + length, 0)
  let refusal: ImageRefusal | undefined
  for (const image of read) {
    if ('refusal' in image) {
      refusal ??= image.refusal
    } else if (total + image.url.length > MAX_TOTAL_MEDIA_BYTES) {
      refusal ??= { key: 'composer.imagesTotalTooLarge', mb: String(MAX_TOTAL_MEDIA_BYTES / 1024 ** 2) }
    } else {
      images.push(image.url)
      total += image.url.length
    }
  }
  return { images, refusal }
}

async function readImage(file: File): Promise<ReadImage> {
  if (!SUPPORTED_IMAGE_TYPES.includes(file.type)) {
    return { refusal: { key: 'composer.imageUnsupportedType', type: file.type } }
  }
  const urlLength = `data:${file.type};base64,`.length + Math.ceil(file.size / 3) * 4
  if (urlLength > MAX_IMAGE_BASE64_BYTES) {
    return { refusal: { key: 'composer.imageTooLarge', mb: (MAX_IMAGE_RAW_BYTES / 1024 ** 2).toFixed(2) } }
  }
  return { url: await readAsDataUrl(file) }
}
