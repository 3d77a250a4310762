import { GraduationCap } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('instructions', {
  settings: [
    {
      section: 'instructions',
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./InstructionsSection.tsx')).InstructionsSection),
    },
  ],
  tools: {
    skill: {
      names: /^skills$/,
      icon: GraduationCap,
      action: 'instructions.actionSkill',
      done: 'instructions.usedSkill',
    },
  },
})
