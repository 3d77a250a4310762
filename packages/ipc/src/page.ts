// The page's door. From the other one it takes types only, so that none of the schemas is loaded there.

export * from './constants.ts'
export * from './localizedError.ts'
