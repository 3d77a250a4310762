import { vi } from 'vitest'

// One process runs many files, since loading the packages anew for each takes longer than most tests. No file may notice:
// each begins with modules of ours that nobody has used, and without the stubs of the one before.
vi.resetModules()
vi.unstubAllEnvs()
vi.unstubAllGlobals()
vi.useRealTimers()
