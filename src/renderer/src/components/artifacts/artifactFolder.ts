import type { ArtifactCategory, UnreadablePackage, ArtifactScope, DesignListing } from '@loomdesk/ipc/areas/artifacts'
import { ARTIFACT_UI_ACTIONS } from '@loomdesk/ipc/constants/artifacts'
import { invoke, onEvent, translateMessage } from '../../ipc/index.ts'
import { joinStops, onReturn, SharedReading, storePerKey } from '../../store/index.ts'
import type { ShelvedArtifact } from './shelf.ts'

const { projectView } = ARTIFACT_UI_ACTIONS

interface ArtifactFolder {
  /** All that can be opened from here. The one that was changed last comes first. */
  artifacts: readonly ShelvedArtifact[]
  categories: readonly ArtifactCategory[]
  /** What could not be read, a line each. */
  problems: readonly string[]
}

const folders = storePerKey((key) => {
  const view = JSON.parse(key) as ArtifactScope
  return new SharedReading<ArtifactFolder>({
    async read() {
      const [{ categories, categoriesError }, { items, invalid }] = await Promise.all([
        invoke(projectView.list.channel, view),
        invoke(projectView.listFolder.channel, view),
      ])
      return {
        artifacts: items.flatMap(({ openAs, ...item }) => (openAs ? [{ ...item, openAs }] : [])),
        categories,
        problems: [
          ...(categoriesError === undefined ? [] : [translateMessage(categoriesError)]),
          ...invalid.map(describeUnreadable),
        ],
      }
    },
    follow: followArtifacts,
  })
})

/** The artifacts of the folder in which the owner works, with the categories that all of them share. */
export const artifactFolderOf = (view: ArtifactScope): SharedReading<ArtifactFolder> => folders(JSON.stringify(view))

const designs = storePerKey(
  (key) =>
    new SharedReading<DesignListing>({
      read: () => invoke('designs:list', JSON.parse(key) as ArtifactScope),
      follow(onChange) {
        return joinStops([onReturn(onChange), onEvent(({ kind }) => kind === 'designs-changed' && onChange())])
      },
    }),
)

/** All designs, and what is new there looks like. */
export const designsOf = (view: ArtifactScope): SharedReading<DesignListing> => designs(JSON.stringify(view))

/** Other programs change them too, such as git: that shows when the person comes back. */
export function followArtifacts(onChange: () => void): () => void {
  return joinStops([onReturn(onChange), onEvent(({ kind }) => kind === 'artifacts-changed' && onChange())])
}

/** Says which file it is, and what is wrong with it. */
export function describeUnreadable({ fileName, error }: UnreadablePackage): string {
  const message = translateMessage(error)
  return message.includes(fileName) ? message : `${fileName}: ${message}`
}
