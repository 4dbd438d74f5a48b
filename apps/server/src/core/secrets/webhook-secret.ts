const PREFIX = 'routine-webhook-'

/** The name of the secret that holds a webhook routine's key. */
export function webhookSecret(routineId: string): string {
  return `${PREFIX}${routineId}`
}

export function isWebhookSecret(name: string): boolean {
  return name.startsWith(PREFIX)
}
