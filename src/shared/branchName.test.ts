import { expect, test } from 'vitest'
import { worktreeBranchName } from './branchName.ts'

test.each([
  ['Arregla el login de usuarios', 'loom/arregla-el-login-de-usuarios-x1'],
  ['¿Añadir métricas?', 'loom/anadir-metricas-x1'],
  ['uno dos tres cuatro cinco seis siete ocho', 'loom/uno-dos-tres-cuatro-cinco-seis-x1'],
  ['!!! ???', 'loom/session-x1'],
])('"%s" works on the branch %s', (prompt, branch) => {
  expect(worktreeBranchName(prompt, 'x1')).toBe(branch)
})
