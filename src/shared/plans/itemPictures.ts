import type { PlanItem } from '@loomdesk/ipc/areas/plan'

const PICTURE = /\.(?:gif|jpe?g|png|webp)$/i

/** Whether models get the file as a picture, by its name. */
export function isImageAttachment(path: string): boolean {
  return PICTURE.test(path)
}

/** The pictures that belong to an item, by what people call them. */
export function listPictures({ attachments = [], images = [] }: PlanItem): string[] {
  return [...attachments.filter(isImageAttachment), ...images.map((_, index) => `#${index + 1}`)]
}
