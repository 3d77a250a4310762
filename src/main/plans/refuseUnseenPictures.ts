/*
 * Decides whether a session's model may work on an item with pictures. One function finds the
 * reason against it and returns it as a localized error, or undefined when nothing stands in the
 * way; the other throws that error. Both only read what they are given.
 */
import { localizedError } from '@loomdesk/ipc'
import type { PlanItem } from '@loomdesk/ipc/areas/plan'
import { listPictures } from '../../shared/plans/itemPictures.ts'
import type { ProviderStore } from '../providers/index.ts'
import type { SessionRecord } from '../sessions/index.ts'

type Providers = Pick<ProviderStore, 'connect' | 'resolveModelCapabilities'>

/** Fails for a model that cannot see what belongs to an item: it would do the work without having looked. */
export function refuseUnseenPictures(providers: Providers, session: SessionRecord, item: PlanItem): void {
  const refusal = findPictureRefusal(providers, session, item)
  if (refusal) throw refusal
}

/**
 * Returns the error instead of throwing it, for callers that want to know of a refusal without
 * failing.
 */
export function findPictureRefusal(
  providers: Providers,
  { providerId = '', modelId = '' }: SessionRecord,
  item: PlanItem,
): Error | undefined {
  const pictures = listPictures(item)
  // Checked first, so that an item without pictures passes without the provider being asked.
  if (pictures.length === 0) return undefined
  if (providers.connect({ providerId, modelId }).capabilities.includes('images')) return undefined
  const { id, title, agent = 'automatic dispatch' } = item
  const files = pictures.join(', ')
  const task = `Task "${title}" (${id}) attaches the image(s) ${files}, but`
  const model = `the model "${modelId}" running it (agent: ${agent})`
  const facts = { title, files, modelId }
  // Both cases refuse. They differ in the message: a model known not to accept images calls for a
  // change, while for an unknown one only the doubt is stated.
  if (providers.resolveModelCapabilities(providerId, modelId).known) {
    const advice = 'Switch the model or remove the image attachment — running it without the image is not an option.'
    return localizedError(`${task} ${model} does not accept images. ${advice}`, 'planRefusal.blindModel', facts)
  }
  const reason = 'an unread image would leave the task done without ever having been looked at.'
  const doubt = `nothing is known about whether ${model} accepts images. Refusing to run it: ${reason}`
  return localizedError(`${task} ${doubt}`, 'planRefusal.unknownModel', facts)
}
