import { type Fields, fieldsOf, isFields, itemsOf } from '#shared/lib/fields';

/** Restates the text and the reasoning of one turn from their beginning, where the usual dialect appends to them. */
export class Restatement {
  readonly #soFar = { text: '', reasoningText: '' };

  apply(result: Fields): Fields {
    if (result.kind !== 'artifact-update') return result;
    const artifact = fieldsOf(result.artifact);
    const parts = itemsOf(artifact.parts).map((part) => {
      const name = part.kind === 'text' || part.kind === 'reasoningText' ? part.kind : undefined;
      if (!name) return withOtherNames(part);
      this.#soFar[name] = (result.append === true ? this.#soFar[name] : '') + String(part[name]);
      return { ...part, [name]: this.#soFar[name] };
    });
    return { ...result, append: false, artifact: { ...artifact, parts } };
  }
}

/** A file's address has two names, and the result of a step may be a plain text. */
function withOtherNames(part: Fields): Fields {
  if (isFields(part.file)) {
    const { fileUrl, ...file } = part.file;
    return { ...part, file: { ...file, uri: fileUrl } };
  }
  const data = fieldsOf(part.data);
  if (!Array.isArray(data.commands)) return part;
  const commands = itemsOf(data.commands).map((command) => {
    const payload = fieldsOf(command.payload);
    const [content] = itemsOf(fieldsOf(payload.result).content);
    return content ? { ...command, payload: { ...payload, result: content.text } } : command;
  });
  return { ...part, data: { ...data, commands } };
}

const RUN_STATUS: Record<string, string> = { ok: 'success', error: 'cancelled', running: 'in_progress' };

/** Returns the `ans` of a scheduled-task query with the other names, and without what the protocol doesn't require. */
export function alternateCronAnswer(answer: unknown): unknown {
  if (Array.isArray(answer)) return answer.map(alternateCronAnswer);
  if (!isFields(answer)) return answer;
  const { lastRunStatus, status, runAtMs, runId, total: _, ok, ...others } = answer;
  const entries = Object.entries(others).map(([name, value]) => [name, alternateCronAnswer(value)]);
  return {
    ...Object.fromEntries(entries),
    ...(lastRunStatus !== undefined && { lastStatus: RUN_STATUS[String(lastRunStatus)] }),
    ...(status !== undefined && { status: RUN_STATUS[String(status)] }),
    // The run is then known by its task and time.
    ...(runId !== undefined && { ts: runAtMs }),
    ...(ok === false && { ok }),
  };
}
