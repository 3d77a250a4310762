import { i18n } from '../../i18n/index.ts'
import { invoke, isRemoteClient } from '../../ipc/index.ts'
import { pushToast } from '../../store/index.ts'

/** Answers whether the person's browser has the page. A failure is told. */
export async function openWebLink(url: string): Promise<boolean> {
  if (isRemoteClient) {
    window.open(url, '_blank', 'noopener,noreferrer')
    return true
  }
  try {
    await invoke('system:openExternal', { url })
    return true
  } catch {
    pushToast({ title: i18n.t('chat.linkOpenFailedTitle'), description: i18n.t('chat.linkOpenFailedBody', { url }) })
    return false
  }
}
