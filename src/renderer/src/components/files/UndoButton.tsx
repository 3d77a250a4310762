import { Undo2 } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { IconButton } from '../ui/index.ts'

/** Takes the last change back, on devices whose keyboard has no key for it. */
export function UndoButton({ onUndo }: { onUndo(): void }) {
  const { t } = useTranslation()
  return (
    <IconButton icon={Undo2} label={t('files.undo')} className="hidden pointer-coarse:inline-flex" onClick={onUndo} />
  )
}
