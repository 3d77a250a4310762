/*
 * Reads four stored settings and returns them with the functions that change them, as one memoized
 * object. Sections hold a list and a map from the id of a session or project to its section; the
 * other settings are the order of groups and the looks of folders and projects. Changes are passed
 * as functions of the current value and build new objects instead of altering the old. Removing a
 * section, folder or project also clears what other settings and the folding keep under its key.
 */
import type { Settings } from '@loomdesk/ipc'
import type { FolderProperties, ProjectProperties, SidebarSection } from '@loomdesk/ipc/areas/workspace'
import { useMemo } from 'react'
import { newId, useConfigValue } from '../../store/index.ts'
import { DEFAULT_SECTION_COLOR } from './sectionColors.ts'
import { folderKey, projectKey, sectionKey } from './sidebarRows.ts'
import { forgetFolding } from './useFolding.ts'

/**
 * These fallbacks live outside the hook so that they stay the same objects between renders; new
 * ones each time would look like changes to whatever compares by identity, as useMemo does.
 */
const noSections: Settings['sidebar.sections'] = { list: [], assigned: {} }
const noOrder: Settings['sidebar.groupOrder'] = []
const noProperties: Settings['sidebar.folderProperties'] = {}
const noProjectProperties: Settings['sidebar.projectProperties'] = {}

/** How the person has arranged the sidebar. It is a setting of the desktop, the same on every device. */
export function useArrangement() {
  const [{ list: sections, assigned }, setSections] = useConfigValue('sidebar.sections', noSections)
  const [order, setOrder] = useConfigValue('sidebar.groupOrder', noOrder)
  const [folderProperties, setFolderProperties] = useConfigValue('sidebar.folderProperties', noProperties)

  const [projectProperties, setProjectProperties] = useConfigValue('sidebar.projectProperties', noProjectProperties)

  return useMemo(() => {
    // For sections and folders, which have a place in the order. Projects have none, so
    // forgetProject clears only their folding.
    const forgetGroup = (key: string) => {
      setOrder((current) => current.filter((other) => other !== key))
      forgetFolding(key)
    }
    return {
      sections,
      assigned,
      order,
      folderProperties,
      projectProperties,
      setOrder,
      addSection(name: string, itemId: string) {
        // Made outside the updater, so the list and the assignment are sure to get the same id. An
        // item that was in another section moves, since it has one entry in the map.
        const section = { id: newId(), name, color: DEFAULT_SECTION_COLOR }
        setSections((current) => ({
          list: [...current.list, section],
          assigned: { ...current.assigned, [itemId]: section.id },
        }))
      },
      // An unknown id changes nothing. The change should leave the id alone, because assignments
      // and the group's key refer to it.
      changeSection(id: string, change: Partial<SidebarSection>) {
        setSections((current) => ({
          ...current,
          list: current.list.map((section) => (section.id === id ? { ...section, ...change } : section)),
        }))
      },
      /** What is in it goes back to its folder. */
      removeSection(id: string) {
        // The section and its assignments go in one write. With a in x and b in y, removing x
        // leaves only b.
        setSections((current) => ({
          list: current.list.filter((section) => section.id !== id),
          assigned: Object.fromEntries(Object.entries(current.assigned).filter(([, section]) => section !== id)),
        }))
        forgetGroup(sectionKey(id))
      },
      putInSection(itemId: string, sectionId: string) {
        setSections((current) => ({ ...current, assigned: { ...current.assigned, [itemId]: sectionId } }))
      },
      /** Takes the session or project out again when it is in the section already. */
      toggleSection(itemId: string, sectionId: string) {
        setSections((current) => {
          // Splits off the item's present section. If it is in x, toggling x keeps only the
          // others, while toggling y puts it in y.
          const { [itemId]: previous, ...others } = current.assigned
          return { ...current, assigned: previous === sectionId ? others : { ...others, [itemId]: sectionId } }
        })
      },
      setFolderProperties(path: string, properties: FolderProperties) {
        // This calls the setter from the hook above, not the method of the same name. The
        // properties are replaced as a whole: giving only a colour drops a name set earlier, and
        // the sidebar shows the folder's own name again.
        setFolderProperties((current) => ({ ...current, [path]: properties }))
      },
      forgetFolder(path: string) {
        setFolderProperties((current) => without(current, path))
        forgetGroup(folderKey(path))
      },
      /** Without any the project looks as at first. */
      setProjectProperties(projectId: string, { color, icon }: ProjectProperties) {
        // The old entry is taken out first, so clearing both colour and icon leaves no empty entry
        // behind.
        setProjectProperties((current) => {
          const others = without(current, projectId)
          return color || icon ? { ...others, [projectId]: { color, icon } } : others
        })
      },
      forgetProject(projectId: string) {
        setProjectProperties((current) => without(current, projectId))
        // Only the project's own assignment goes; sessions put in a section by themselves stay
        // there.
        setSections(({ list, assigned }) => ({ list, assigned: without(assigned, projectId) }))
        forgetFolding(projectKey(projectId))
      },
    }
  }, [
    sections,
    assigned,
    order,
    folderProperties,
    projectProperties,
    setSections,
    setOrder,
    setFolderProperties,
    setProjectProperties,
  ])
}

/**
 * Returns a copy even when the key is absent, and leaves the given record as it was.
 */
function without<Value>(record: Readonly<Record<string, Value>>, key: string): Record<string, Value> {
  const { [key]: _, ...others } = record
  return others
}

export type Arrangement = ReturnType<typeof useArrangement>
