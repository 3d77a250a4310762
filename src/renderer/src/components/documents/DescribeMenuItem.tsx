import { ScanText } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { invoke } from '../../ipc/index.ts'
import { DropdownMenuItem } from '../ui/index.ts'
import type { DocumentActions } from './documentActions.ts'

/** Has a model read the documents, and says which one before it does. */
export function DescribeMenuItem({ actions }: { actions: DocumentActions }) {
  const { t } = useTranslation()
  const [model, setModel] = useState<string | null>(null)
  const { library } = actions
  useEffect(() => {
    let isCurrent = true
    // Without an answer, the request itself says what is wrong.
    invoke('documents:indexModel', library).then(
      (name) => isCurrent && setModel(name),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [library])
  return (
    <DropdownMenuItem icon={ScanText} onSelect={() => void actions.describe()}>
      {model === null ? t('documents.index') : t('documents.indexWith', { model })}
    </DropdownMenuItem>
  )
}
