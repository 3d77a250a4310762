/// <reference types="vite/types/importMeta.d.ts" />

import type { ChannelContract } from '@loomdesk/ipc'

const areas = import.meta.glob<Record<string, object>>('../../packages/ipc/src/areas/*.ts', { eager: true })

/** The channels of all areas by name. The application learns them from its services, which a test may not have. */
export const contracts: Readonly<Record<string, ChannelContract>> = Object.fromEntries(
  Object.values(areas)
    .flatMap((area) => Object.entries(area))
    .flatMap(([name, exported]) => (name.endsWith('Channels') ? Object.entries(exported) : [])),
)
