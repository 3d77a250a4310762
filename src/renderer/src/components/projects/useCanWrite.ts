import { useContext } from 'react'
import { CircumstancesContext } from '../../contributions/index.ts'

/** Whether the person may change projects, their plans and checklists. Guests only read them. */
export function useCanWrite(): boolean {
  return useContext(CircumstancesContext).permissions.includes('project:refine')
}
