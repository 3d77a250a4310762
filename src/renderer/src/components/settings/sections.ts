import { Plug, SlidersHorizontal, type LucideIcon } from 'lucide-react'
import type { ComponentType } from 'react'
import { GeneralSection } from './GeneralSection.tsx'
import { ProvidersSection } from './ProvidersSection.tsx'

interface Section {
  /** Its name is the text "settings.<id>". */
  id: 'providers' | 'general'
  icon: LucideIcon
  View: ComponentType
}

/** In the order of the navigation. The first one shows when nobody asked for another. */
export const SECTIONS: readonly Section[] = [
  { id: 'providers', icon: Plug, View: ProvidersSection },
  { id: 'general', icon: SlidersHorizontal, View: GeneralSection },
]
