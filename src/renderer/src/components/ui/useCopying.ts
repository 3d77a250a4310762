import { useEffect, useState } from 'react'
import { useTranslation } from '../../i18n/index.ts'
import { tellFailure } from '../../store/index.ts'

/** So long a button says that it has copied. */
const COPIED_MS = 2000

/** Copies a text for the person. */
export function useCopying(getText: () => string) {
  const { t } = useTranslation()
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return undefined
    const timer = setTimeout(() => setCopied(false), COPIED_MS)
    return () => clearTimeout(timer)
  }, [isCopied])
  const write = async () => {
    await navigator.clipboard.writeText(getText())
    setCopied(true)
  }
  return { isCopied, copy: () => void tellFailure(write(), t('common.copyFailed')) }
}
