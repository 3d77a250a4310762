import { LogOut } from 'lucide-react'
import { contribute } from '../../contributions/index.ts'
import { invoke } from '../../ipc/index.ts'

contribute('account', {
  commands: {
    signOut: {
      label: 'command.signOut',
      icon: LogOut,
      accountService: true,
      in: ['account'],
      order: 2,
      // The status that follows shows the way back in.
      run: () => invoke('auth:signOut'),
    },
  },
})
