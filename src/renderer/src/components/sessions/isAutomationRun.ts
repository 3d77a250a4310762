import type { SessionSummary } from '@loomdesk/ipc/areas/session'

/** The conversation of an automation's run, which people find with the automation. It becomes theirs once they write in it. */
export function isAutomationRun({ marks }: SessionSummary): boolean {
  return marks?.automationRun !== undefined
}
