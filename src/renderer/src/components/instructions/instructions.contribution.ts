/*
 * Registers what the instructions area adds to the application: a slash command, a command that
 * opens the settings at its section, the card for that section, and the wording for the "skills"
 * tool. The card's module is imported inside a function, so registering does not load it.
 */
import { BookOpen, GraduationCap } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

contribute('instructions', {
  slashCommands: { style: { description: 'composer.commands.style' } },
  commands: {
    instructions: {
      label: 'instructions.command',
      icon: BookOpen,
      windowOnly: true,
      // The section named here has to be the one the settings card below is registered under.
      run: ({ openView }) => openView('settings', { section: 'instructions' }),
    },
  },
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
