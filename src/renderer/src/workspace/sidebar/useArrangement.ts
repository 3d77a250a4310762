import type { Settings } from '@loomdesk/ipc'
import type { FolderProperties, SidebarSection } from '@loomdesk/ipc/areas/workspace'
import { useMemo } from 'react'
import { newId, useConfigValue } from '../../store/index.ts'
import { DEFAULT_SECTION_COLOR } from './sectionColors.ts'

const noSections: Settings['sidebar.sections'] = { list: [], assigned: {} }
const noOrder: Settings['sidebar.groupOrder'] = []
const noProperties: Settings['sidebar.folderProperties'] = {}

/** How the person has arranged the sidebar. It is a setting of the desktop, the same on every device. */
export function useArrangement() {
  const [{ list: sections, assigned }, setSections] = useConfigValue('sidebar.sections', noSections)
  const [order, setOrder] = useConfigValue('sidebar.groupOrder', noOrder)
  const [folderProperties, setFolderProperties] = useConfigValue('sidebar.folderProperties', noProperties)

  return useMemo(
    () => ({
      sections,
      assigned,
      order,
      folderProperties,
      setOrder,
      addSection(name: string, sessionId: string) {
        const section = { id: newId(), name, color: DEFAULT_SECTION_COLOR }
        setSections((current) => ({
          list: [...current.list, section],
          assigned: { ...current.assigned, [sessionId]: section.id },
        }))
      },
      changeSection(id: string, change: Partial<SidebarSection>) {
        setSections((current) => ({
          ...current,
          list: current.list.map((section) => (section.id === id ? { ...section, ...change } : section)),
        }))
      },
      /** Its sessions go back to their folders. */
      removeSection(id: string) {
        setSections((current) => ({
          list: current.list.filter((section) => section.id !== id),
          assigned: Object.fromEntries(Object.entries(current.assigned).filter(([, section]) => section !== id)),
        }))
      },
      /** Takes the session out again when it is in the section already. */
      toggleSection(sessionId: string, sectionId: string) {
        setSections((current) => {
          const { [sessionId]: previous, ...others } = current.assigned
          return { ...current, assigned: previous === sectionId ? others : { ...others, [sessionId]: sectionId } }
        })
      },
      /** Without properties the folder looks as at first. */
      setFolderProperties(path: string, properties?: FolderProperties) {
        setFolderProperties((current) => {
          const { [path]: _, ...others } = current
          return properties ? { ...others, [path]: properties } : others
        })
      },
    }),
    [sections, assigned, order, folderProperties, setSections, setOrder, setFolderProperties],
  )
}

export type Arrangement = ReturnType<typeof useArrangement>
