/** The sandbox under which presented web content is served: its scripts run, but never with the server's origin. */
export const ARTIFACT_SANDBOX = 'allow-scripts'
