import { type FlowboardIconCollection, isFlowboardIconId } from '@loomdesk/ipc/constants/flowboardIcons'
import { ICON_PICTURES } from './iconPictures.ts'

/**
 * The icon as a picture of its own. As part of the page, the gradients and masks of many icons would have to share their
 * ids.
 */
export function getFlowboardIconDataUrl(id: string): string {
  if (!isFlowboardIconId(id)) throw new Error(`Unknown flowboard icon: ${id}`)
  const [collection, name] = id.split(':', 2) as [FlowboardIconCollection, string]
  const pictures = ICON_PICTURES[collection]
  const icon = pictures.icons[name]
  if (!icon) throw new Error(`Missing flowboard icon asset: ${id}`)
  const { body, width = pictures.width, height = pictures.height } = icon
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${body}</svg>`
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`
}
