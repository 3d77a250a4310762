import type { ChangedFile } from '@loomdesk/ipc/areas/git'
import { Dot, Pencil, Plus } from 'lucide-react'
import { useTranslation } from '../../i18n/index.ts'
import { StatusMark } from '../ui/index.ts'

/** Tells that a file differs from the last commit. "inside" stands at a folder that holds such files. */
export function ChangeMark({ kind }: { kind: ChangedFile['kind'] | 'inside' | undefined }) {
  const { t } = useTranslation()
  if (kind === undefined || kind === 'deleted') return null
  if (kind === 'added') return <StatusMark icon={Plus} tone="success" label={t('files.isNew')} />
  if (kind === 'inside') return <StatusMark icon={Dot} tone="neutral" label={t('files.isChanged')} />
  return <StatusMark icon={Pencil} tone="accent" label={t('files.isChanged')} />
}
