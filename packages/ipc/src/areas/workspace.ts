import { z } from 'zod'
import { setting, type SettingValues, textList } from '../setting.ts'

/** The shortcuts that the person has changed, by the command's id. Null turns one off. */
const workspaceKeybindings = setting('workspace.keybindings', {
  // One that is no binding is off, and the settings say so.
  schema: z.record(z.string(), z.unknown()),
  default: {},
  travels: 'value',
})

/** The file can be edited by hand, and what is odd in one entry must not cost the others. */
const optionalText = z.string().optional().catch(undefined)

/** A group that the person made. */
const SidebarSection = z.object({ id: z.string(), name: z.string(), color: z.string() })
export type SidebarSection = z.infer<typeof SidebarSection>

export const sidebarSections = setting('sidebar.sections', {
  schema: z.object({
    list: z
      .array(z.unknown())
      .transform((sections) => sections.flatMap((section) => SidebarSection.safeParse(section).data ?? [])),
    /** The section's id, by that of a session or a project. */
    assigned: z.record(z.string(), z.string().catch('')),
  }),
  default: { list: [], assigned: {} },
})

/** The ids of sections and the paths of folders, as the person has sorted them. */
const sidebarGroupOrder = setting('sidebar.groupOrder', { schema: textList, default: [] })

const FolderProperties = z.object({ name: optionalText, color: optionalText }).catch({})
export type FolderProperties = z.infer<typeof FolderProperties>

/** By the folder's path. */
export const folderProperties = setting('sidebar.folderProperties', {
  schema: z.record(z.string(), FolderProperties),
  default: {},
})

const ProjectProperties = z.object({ color: optionalText, icon: optionalText }).catch({})
export type ProjectProperties = z.infer<typeof ProjectProperties>

/** By the project's id. */
const projectProperties = setting('sidebar.projectProperties', {
  schema: z.record(z.string(), ProjectProperties),
  default: {},
})

export const workspaceSettings = [
  workspaceKeybindings,
  sidebarSections,
  sidebarGroupOrder,
  folderProperties,
  projectProperties,
]

declare module '../contract.ts' {
  interface Settings extends SettingValues<(typeof workspaceSettings)[number]> {}
}
