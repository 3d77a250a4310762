import {
  BookOpen,
  Brain,
  ChartNoAxesColumn,
  CircleUser,
  Coins,
  FileText,
  FolderGit2,
  KeyRound,
  Plug,
  Puzzle,
  RefreshCw,
  ShieldCheck,
  SlidersHorizontal,
  Users,
  Wrench,
  type LucideIcon,
} from 'lucide-react'

/** The sections of the settings, in their order. A subject adds cards to them. Their names are the texts "settings.<id>". */
export const SETTINGS_SECTIONS = [
  { id: 'general', icon: SlidersHorizontal },
  { id: 'providers', icon: Plug },
  { id: 'profiles', icon: Users },
  { id: 'instructions', icon: BookOpen },
  { id: 'mcp', icon: Puzzle },
  { id: 'permissions', icon: ShieldCheck },
  { id: 'memory', icon: Brain },
  { id: 'workspace', icon: FolderGit2 },
  { id: 'documents', icon: FileText },
  { id: 'vault', icon: KeyRound },
  { id: 'usage', icon: ChartNoAxesColumn },
  { id: 'account', icon: CircleUser },
  { id: 'teamSpend', icon: Coins },
  { id: 'sync', icon: RefreshCw },
  { id: 'advanced', icon: Wrench },
] as const satisfies readonly { id: string; icon: LucideIcon }[]

export type SettingsSectionId = (typeof SETTINGS_SECTIONS)[number]['id']
