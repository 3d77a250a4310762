/*
 * Shows images as a wrapping row of thumbnails, with a remove button on each when onRemove is
 * given. It keeps no state: a click reports a position, and the strip changes once the parent
 * passes other images.
 */
import { X } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { Icon } from '../ui/index.ts'

interface ImageStripProps {
  /**
   * Each entry is used directly as the src of an img.
   */
  images: readonly string[]
  /** Absent while nothing can be changed. */
  onRemove?(index: number): void
}

/**
 * Labels count from 1 but onRemove gets the index from 0, so "number 1" removes images[0].
 */
export function ImageStrip({ images, onRemove }: ImageStripProps) {
  const { t } = useTranslation()
  return (
    <ul aria-label={t('composer.images')} className="flex flex-wrap gap-2 px-3 pt-3">
      {images.map((image, index) => (
        // oxlint-disable-next-line react/no-array-index-key -- the same image may be there twice
        <li key={`${index}-${image.length}`} className="relative">
          <img src={image} alt="" className="size-16 rounded-block border border-border object-cover" />
          {onRemove && (
            <button
              type="button"
              aria-label={t('composer.removeImage', { number: index + 1 })}
              onClick={() => onRemove(index)}
              className="focus-ring touch-target absolute! -top-1.5 -right-1.5 grid size-5 place-items-center rounded-full border border-border bg-raised text-muted hover:text-fg"
            >
              <Icon icon={X} size="xs" />
            </button>
          )}
        </li>
      ))}
    </ul>
  )
}
