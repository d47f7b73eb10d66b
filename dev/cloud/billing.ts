/*
 * Plays a points and membership backend whose state has two parts. The balance, the membership and
 * the received reports live in the control object, which is read anew for each request, so a
 * change made there from outside takes effect at once. The ledger and the questions of running
 * turns stay private to the service instance. A turn is announced by a NEW report and charged by a
 * FINISH report with the same trace ID, and the checkout page credits a membership once. Charge
 * and credit go through one function, which keeps balance and ledger in step.
 */
import type { IncomingMessage } from 'node:http';
import { findAccount } from './accounts.ts';
import { type CloudModule, readJson, requestUrl, sendHtml, sendJson } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';

export const BILLING_PATHS = {
  taskStatus: '/billing/v1/task-status',
  privilegeQuery: '/billing/v1/privileges',
  orderOperate: '/billing/v1/orders',
  membershipControl: '/billing/v1/membership-control',
  checkout: '/billing/checkout',
};

export interface TaskReport {
  uid: string;
  status: string;
  traceId: string;
  requestFrom: string;
  query?: string;
  sessionId?: string;
  interactionId?: string;
}

const PREMIUM_AGENT_ID = 'tamsel-premium';
const TURN_POINTS = 6;
const MEMBERSHIP_POINTS = 10_000;
/**
 * The Swedish locale writes dates like 2030-01-31 23:59, here in the local time zone.
 */
const DATE = new Intl.DateTimeFormat('sv-SE', { dateStyle: 'short', timeStyle: 'short' });

export interface BillingControl {
  /** The current balance. */
  points: number;
  isMember: boolean;
  /** Further packages of an account that is not a member. */
  packages?: object[];
  /** Turn reports in the order received. */
  taskReports: TaskReport[];
}

/**
 * Charges points for finished turns and reports the balance. All accounts share one balance, but each sees only its own
 * tasks. The alternate dialect uses the other names for the same things and leaves out what has a default.
 */
export const billingService = defineService({
  control: (): BillingControl => ({ points: 1200, isMember: false, taskReports: [] }),
  addresses: ({ http, https }) => ({
    billing: {
      taskStatus: https + BILLING_PATHS.taskStatus,
      privilegeQuery: https + BILLING_PATHS.privilegeQuery,
      orderOperate: https + BILLING_PATHS.orderOperate,
      membershipControl: https + BILLING_PATHS.membershipControl,
      checkout: `${http}${BILLING_PATHS.checkout}?startmode=cashierpage`,
      mediaIds: ['pelvodevu'],
    },
  }),
  create: createBillingService,
});

function createBillingService({ tickets, control }: ServiceDeps<BillingControl>): CloudModule {
  // Newest first. An entry without a uid, such as the membership purchase, is listed for every
  // account.
  const records: { uid?: string; entry: object }[] = [];
  const questions = new Map<string, string>();

  // Moves the balance and records the move. A charge of 6 is passed as -6 and listed as "-6" with
  // type 2, while a credit of 10000 is listed as "+10000" with type 1.
  const change = (points: number, title: string, description?: string, uid?: string) => {
    control.points += points;
    const entry = {
      bizId: `order-${records.length + 1}`,
      type: points < 0 ? 2 : 1,
      subType: '本地',
      change: `${points < 0 ? '' : '+'}${points}`,
      bizTitle: title,
      bizDescription: description,
      createTime: DATE.format(new Date()),
    };
    records.unshift({ uid, entry });
  };

  // Handles one status report of a turn. The report is recorded before anything is decided, so
  // refused turns and other statuses show up in taskReports as well.
  const recordReport = (request: IncomingMessage, body: Record<string, unknown>) => {
    const { conversationStatus: status, query, sessionId, interactionId } = body as Record<string, string | undefined>;
    const traceId = String(request.headers['x-quov-trace-id']);
    const requestFrom = String(request.headers['x-request-from']);
    const uid = String(request.headers['x-uid']);
    control.taskReports.push({ uid, status: String(status), traceId, requestFrom, query, sessionId, interactionId });
    if (status === 'NEW') {
      const hasBalance = control.points > 0;
      // Only an admitted turn is remembered, so one refused at a balance of 0 costs nothing even
      // if it later reports FINISH.
      if (hasBalance) questions.set(traceId, query ?? '');
      if (control.dialect === 'alternate') return hasBalance ? '' : { data: { hasBalance } };
      const data = { hasBalance, availableBalance: control.points, estimatedCost: TURN_POINTS, totalFrozenAmount: 0 };
      return { code: '0', rspMsg: 'success', balance: hasBalance, data };
    }
    const question = questions.get(traceId);
    const consumedPoints = status === 'FINISH' && question !== undefined ? TURN_POINTS : 0;
    // Forgetting the turn on any later status limits it to one charge per NEW report. From 1200
    // points, the first FINISH leaves 1194 and a repeated one consumes 0.
    questions.delete(traceId);
    if (consumedPoints > 0) change(-consumedPoints, '任务消耗', question, uid);
    return { code: '0', rspMsg: 'success', consumedPoints };
  };

  const describePrivileges = (agentId: unknown) => {
    const { points, isMember } = control;
    // The premium agent's answer describes the membership, and an empty object means there is
    // none. For other agents, a member gets an empty list, since the trial package is listed only
    // for non-members.
    if (agentId === PREMIUM_AGENT_ID) {
      if (!isMember) return { tamselPremiumPrivilege: {} };
      const membership = { hasEverPaidTamselMember: true, skuGroupId: 'tamsel-pro', skuGroupName: '专业会员' };
      const subscription = { skuGroupName: '专业会员', skuName: '连续包月', expireTime: '2030/1/31 23:59:59' };
      return { tamselPremiumPrivilege: { membership, aiPoints: { totalPoints: points }, subscription } };
    }
    if (isMember) return { privilegeList: [] };
    const privilegeDetail = ['有效期至2030-12-31', `剩余点数：${points}`];
    const trial = { privilegeId: 'trial', privilegeName: '体验包', privilegeStatus: 'Trial' };
    const packages = control.packages ?? [];
    return control.dialect === 'alternate'
      ? { errorCode: 'success', privileges: [{ ...trial, remainPoints: String(points) }, ...packages] }
      : { privilegeList: [{ ...trial, privilegeDetail }, ...packages] };
  };

  return {
    async handle(request, response) {
      const { pathname } = requestUrl(request);
      // Comes before the credential check, because a browser that opens this page doesn't send the
      // credential headers. A repeated POST finds isMember set and credits nothing more.
      if (pathname === BILLING_PATHS.checkout) {
        if (request.method === 'POST' && !control.isMember) {
          control.isMember = true;
          change(MEMBERSHIP_POINTS, '开通专业会员');
        }
        sendHtml(response, checkoutPage(control.isMember));
        return true;
      }
      // Foreign paths leave before the body is read, so the next module still gets an unread
      // stream.
      if (!Object.values(BILLING_PATHS).includes(pathname)) return false;

      const isAlternate = control.dialect === 'alternate';
      const body = await readJson(request);
      const credential = tickets.check(String(request.headers.businesscredential), 'credential');
      if (!credential || findAccount(credential.sub)?.uid !== request.headers['x-uid']) {
        sendJson(response, 401, { code: 'INVALID_CREDENTIAL', desc: 'The credential is not valid' });
      } else if (pathname === BILLING_PATHS.taskStatus) {
        sendJson(response, 200, recordReport(request, body));
      } else if (pathname === BILLING_PATHS.privilegeQuery) {
        const privileges = describePrivileges(body.agentId);
        sendJson(response, 200, isAlternate ? { result: privileges } : { code: '0', data: privileges });
      } else if (pathname === BILLING_PATHS.membershipControl) {
        const contents = [{ itemValue: isAlternate ? true : 'true' }];
        sendJson(response, 200, { code: isAlternate ? 'SUCCESS' : '0', pages: [{ columns: [{ contents }] }] });
      } else {
        // Pages count from 1, so page 2 of size 10 takes the entries at indexes 10 to 19. The
        // total covers all entries the account can see, not just this page.
        const { pageNo, pageSize } = body.operateInfo as { pageNo: number; pageSize: number };
        const own = records.filter(({ uid }) => !uid || uid === request.headers['x-uid']).map(({ entry }) => entry);
        const page = own.slice((pageNo - 1) * pageSize, pageNo * pageSize);
        const detail = { records: page, total: own.length, currentPage: pageNo, pageSize };
        sendJson(response, 200, isAlternate ? { data: { records: page, total: own.length } } : { code: '0', detail });
      }
      return true;
    },
  };
}

function checkoutPage(isMember: boolean): string {
  const content = isMember
    ? '<p>已开通专业会员，可以关闭此页面。</p>'
    : '<form method="post"><button id="buy">支付并开通专业会员</button></form>';
  return `<!doctype html><html lang="zh-CN"><title>会员收银台</title><h1>会员收银台</h1>${content}</html>`;
}
