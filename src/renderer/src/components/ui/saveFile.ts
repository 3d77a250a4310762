import { i18n } from '../../i18n/index.ts'
import { invoke, isRemoteClient } from '../../ipc/index.ts'
import { pushToast, tellFailure } from '../../store/index.ts'
import { encodeBase64 } from './base64.ts'

interface Note {
  title: string
  description?: string
}

/**
 * Hands the person a file. In the window they choose its place, and can have it shown there; elsewhere it goes where their
 * browser puts its downloads. The note is for afterwards.
 */
export async function saveFile(name: string, content: BlobPart, type: string, note?: Note): Promise<void> {
  const file = new Blob([content], { type })
  if (isRemoteClient) {
    download(name, file)
    if (note) pushToast(note)
    return
  }
  const contentsBase64 = await encodeBase64(new Uint8Array(await file.arrayBuffer()))
  const { path } = await invoke('system:saveFile', { defaultName: name, contentsBase64 })
  if (path === undefined) return
  const show = () => void tellFailure(invoke('system:revealPath', { path }), i18n.t('savedFile.notShown'))
  pushToast({
    title: i18n.t('savedFile.title', { name: path.split(/[\\/]/).at(-1) }),
    ...note,
    action: { label: i18n.t('savedFile.show'), run: show },
  })
}

function download(name: string, file: Blob): void {
  const url = URL.createObjectURL(file)
  Object.assign(document.createElement('a'), { href: url, download: name }).click()
  // The browser has taken it by then.
  setTimeout(() => URL.revokeObjectURL(url), 60_000)
}
