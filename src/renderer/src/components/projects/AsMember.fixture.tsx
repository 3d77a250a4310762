import { useContext, type ReactNode } from 'react'
import { CircumstancesContext } from '../../contributions/index.ts'

/** Shows something as to a person who may change the organisation's projects. */
export function AsMember({ children }: { children: ReactNode }) {
  const now = useContext(CircumstancesContext)
  return (
    <CircumstancesContext value={{ ...now, permissions: ['project:refine', 'project:archive'] }}>
      {children}
    </CircumstancesContext>
  )
}
