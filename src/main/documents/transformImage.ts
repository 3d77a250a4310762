import { extname } from 'node:path'
import { localizedError } from '@loomdesk/ipc'
import type { ImageTransform, WrittenDocument } from '@loomdesk/ipc/areas/documents'
import type { Sharp } from 'sharp'
import type { OpenLibrary } from './openLibrary.ts'

const formats = { '.png': 'png', '.jpg': 'jpeg', '.jpeg': 'jpeg', '.webp': 'webp' } as const

/** The largest picture that is written. Larger ones could not be read again. */
const MAX_PIXELS = 0x3fff ** 2

const transparent = { r: 0, g: 0, b: 0, alpha: 0 }

export interface ImageRequest extends ImageTransform {
  inputPath: string
  outputPath: string
}

/** Writes a changed copy of a picture into the same library. */
export async function transformImage(
  library: OpenLibrary,
  { inputPath, outputPath, crop, resize, rotate }: ImageRequest,
): Promise<WrittenDocument> {
  findFormat(inputPath)
  const format = findFormat(outputPath)
  const { content } = await library.readBinary(inputPath)
  const { default: sharp } = await import('sharp')
  /** Makes each change by itself: together, they would be made in an order of their own. */
  const finish = async (image: Sharp) => {
    const { data, info } = await image.raw().toBuffer({ resolveWithObject: true })
    const { width, height, channels } = info
    return { image: sharp(data, { raw: { width, height, channels } }), width, height }
  }
  // Cameras store a picture as they were held, and say how to turn it.
  let { image, width, height } = await finish(sharp(content).autoOrient().ensureAlpha())
  if (crop) {
    if (crop.width > width || crop.height > height) {
      const message = 'El recorte supera las dimensiones de la imagen'
      throw localizedError(message, 'documentFailures.picture.crop', { width, height })
    }
    const left = Math.floor((width - crop.width) / 2)
    const top = Math.floor((height - crop.height) / 2)
    ;({ image, width, height } = await finish(image.extract({ left, top, ...crop })))
  }
  if (resize) {
    const wanted = { width: resize.width ?? 0, height: resize.height ?? 0 }
    wanted.width ||= (wanted.height * width) / height
    wanted.height ||= (wanted.width * height) / width
    if (wanted.width * wanted.height > MAX_PIXELS) {
      throw localizedError('La imagen sería demasiado grande', 'documentFailures.picture.size')
    }
    ;({ image } = await finish(image.resize({ fit: 'contain', background: transparent, ...resize })))
  }
  if (rotate) ({ image } = await finish(image.rotate(rotate, { background: transparent })))
  // What is transparent would come out black.
  if (format === 'jpeg') image = image.flatten({ background: '#fff' })
  return library.writeBinary(outputPath, await image.toFormat(format).toBuffer())
}

function findFormat(path: string) {
  const extension = extname(path).toLowerCase()
  const format = Object.entries(formats).find(([known]) => known === extension)?.[1]
  if (format) return format
  const message = `Formato de imagen no soportado: ${extension || 'sin extensión'}`
  throw localizedError(message, 'documentFailures.picture.format')
}
