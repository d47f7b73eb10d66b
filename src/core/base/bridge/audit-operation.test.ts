/*
 * Checks the pair of audit records written around an operation, and that the caller gets the same
 * value or error as without auditing.
 */
import { expect, test, vi } from 'vitest';
import { ZarnError } from '#shared/lib/errors';
import { auditOperation } from './audit-operation.ts';

const target = { type: 'workspace', id: 'w1' };
const record = { event: 'workspace.remove', details: { count: 1 }, target, context: { requestId: 'r1' } };
const common = { event: 'workspace.remove', source: 'renderer', target, requestId: 'r1' };

// The failed result comes back as a value, not an exception, yet must be audited as failed; a list
// has no ok field and counts as success.
test.each([
  ['nothing', undefined, { result: 'success' }],
  ['a list', [1], { result: 'success' }],
  ['a failed result', { ok: false, error: '工作区正在使用' }, { result: 'failed', errorCode: 'OPERATION_REJECTED' }],
])('audits an operation that returns %s', async (_name, value, outcome) => {
  const writeAudit = vi.fn();
  expect(await auditOperation({ writeAudit }, record, () => value)).toBe(value);
  expect(writeAudit.mock.calls).toEqual([
    [{ ...common, details: { count: 1 }, result: 'started' }],
    [{ ...common, details: { count: 1 }, ...outcome }],
  ]);
});

test('audits an operation that throws without its details, and rethrows the error', async () => {
  const writeAudit = vi.fn();
  const error = new ZarnError('busy', 'WORKSPACE_BUSY');
  await expect(auditOperation({ writeAudit }, record, () => Promise.reject(error))).rejects.toBe(error);
  // The error's own code is recorded, and the details passed in are left out.
  expect(writeAudit).toHaveBeenLastCalledWith({ ...common, result: 'failed', errorCode: 'WORKSPACE_BUSY' });
});
