/** What people open of a project, each with what names it. */
export interface ProjectItems {
  project: { projectId: string }
  plan: { projectId: string; planId: string }
  checklist: { projectId: string; checklistId: string }
}

export type ProjectItemKind = keyof ProjectItems

/** One that is open. */
export type ProjectItem = { [Kind in ProjectItemKind]: { kind: Kind } & ProjectItems[Kind] }[ProjectItemKind]
