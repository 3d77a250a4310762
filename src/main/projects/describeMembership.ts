/** Tells a conversation's agent whether it belongs to a project, which the agent would guess otherwise. */
export function describeMembership(projectId: string | undefined): string {
  const standing =
    projectId === undefined
      ? 'This conversation is not attached to a project. That is independent of planning or approval mode. When work needs a project, ask the user which project, and offer those that `project_list` names. Never infer the project from the visible panel, cwd or the names of folders.'
      : `This conversation is attached to project ${projectId}, whose document, plans, checklists and flowboards the user shares with others. \`tool_search\` finds the tools for them.`
  return `# Projects\n${standing}`
}
