/*
 * Registers how the vault's tools are presented, by patterns over their names, and adds the
 * vault's settings section. The section's component is imported lazily, so its code is not loaded
 * with this registration.
 */
import { KeyRound } from 'lucide-react'
import { contribute, lazyPiece } from '../../contributions/index.ts'

// The pattern of `secretChange` is the broadest: it also matches `secrets_run` and `secrets_list`,
// which the entries above it name more exactly.
contribute('vault', {
  tools: {
    secretUse: {
      names: /^secrets_run$/,
      icon: KeyRound,
      action: 'vault.work.run',
      question: 'vault.work.runQuestion',
      done: 'vault.work.ran',
    },
    secretEntry: {
      names: /^browser_(?:login|type_secret)$/,
      icon: KeyRound,
      action: 'vault.work.enter',
      question: 'vault.work.enterQuestion',
      done: 'vault.work.entered',
    },
    secretLook: {
      names: /^(?:secrets|loom_vault)_list$/,
      icon: KeyRound,
      action: 'vault.work.look',
      question: 'vault.work.lookQuestion',
      done: 'vault.work.looked',
      covers: 'vault.work.lookCovers',
    },
    secretChange: {
      names: /^(?:secrets|loom_vault)_/,
      icon: KeyRound,
      action: 'vault.work.change',
      question: 'vault.work.changeQuestion',
      done: 'vault.work.changed',
    },
  },
  settings: [
    {
      section: 'vault',
      windowOnly: true,
      Card: lazyPiece(async () => (await import('./VaultSection.tsx')).VaultSection),
    },
  ],
})
