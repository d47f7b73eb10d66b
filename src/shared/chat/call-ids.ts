/** The id of a turn's call whose model has given the same id to earlier ones. */
export function callId(modelId: string, count = 1): string {
  return count > 1 ? `${modelId}#${count}` : modelId;
}

/** Whether a card that names a call by the model's id can be about this one. */
export function isCallOf(id: string, modelId: string): boolean {
  return id === modelId || id.replace(/#\d+$/, '') === modelId;
}
