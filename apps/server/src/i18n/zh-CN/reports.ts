/** Diagnostic reports. */
export const reports = {
  failed: '没发出去，请稍后再试',
}
