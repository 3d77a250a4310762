/** A private profile that goes with the preview, or that in which the sessions of a project stay signed in. */
export type PreviewBrowserProfile = 'ephemeral' | 'authenticated-opt-in'
