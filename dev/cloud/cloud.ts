import { once } from 'node:events';
import { type IncomingMessage, type ServerResponse, createServer as createHttpServer } from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import { type AddressInfo, type Socket, createServer } from 'node:net';
import type { Duplex } from 'node:stream';
import { ACCOUNT_PATHS, createAccountService } from './account.ts';
import { openAuthority } from './authority.ts';
import { BILLING_PATHS, createBillingService } from './billing.ts';
import { CLIENT } from './client.ts';
import { COMPLAINT_PATHS, createComplaintCentre } from './complaints.ts';
import { type CloudControl, createControl, createControlModule } from './control.ts';
import { CREDENTIAL_PATHS, createCredentialService } from './credential.ts';
import { FEEDBACK_PATHS, createFeedbackService } from './feedback.ts';
import { type CloudModule, sendJson } from './http.ts';
import { createMarketModels, MODEL_QUERY_PATH } from './market-models.ts';
import { createModelApi } from './model-api.ts';
import { createPluginChannel, PLUGIN_CHANNEL_PATH } from './plugin-channel.ts';
import { SAFETY_PATH, createSafetyService } from './safety.ts';
import { createSkillApi, SKILL_API_PATH } from './skill-api.ts';
import { openTicketIssuer } from './tickets.ts';
import { createUpdateService, UPDATE_PATHS } from './updates.ts';
import { UPLOAD_PATHS, createUploadService } from './uploads.ts';

export interface Cloud {
  services: ReturnType<typeof addressesOn>;
  /** Path of the CA certificate that clients must trust. */
  caFile: string;
  control: CloudControl;
  close(): Promise<void>;
}

/** The first byte of a TLS connection: a handshake record. */
const TLS_HANDSHAKE = 22;

/** Starts all services on one loopback port. Uses a free port unless one is given. */
export async function startCloud(options: { dir: string; port?: number }): Promise<Cloud> {
  const { caFile, key, cert } = await openAuthority(options.dir);
  const tickets = await openTicketIssuer(options.dir);
  const control = createControl();
  const modules = [
    createControlModule(control),
    createAccountService(tickets, control),
    createCredentialService(tickets, control),
    createBillingService(tickets, control),
    createSafetyService(tickets),
    createComplaintCentre(control),
    createModelApi(),
    createUploadService(tickets),
    createUpdateService(tickets, control),
    createFeedbackService(tickets, control),
    createMarketModels(tickets),
    createSkillApi(tickets),
    createPluginChannel(tickets, control),
  ];
  const handle = createRequestHandler(modules);

  // The port also accepts plain HTTP, so a browser that doesn't trust the CA can show the sign-in pages.
  const http = createHttpServer(handle);
  const https = createHttpsServer({ key, cert }, handle);
  for (const server of [http, https]) {
    server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
      if (!modules.some((module) => module.upgrade?.(request, socket, head))) socket.destroy();
    });
  }
  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
    socket.on('error', () => socket.destroy());
    socket.once('data', (chunk: Buffer) => {
      socket.pause();
      socket.unshift(chunk);
      if (chunk[0] === TLS_HANDSHAKE) {
        // The TLS server reads the buffered bytes itself. Resuming the socket would lose them.
        https.emit('connection', socket);
      } else {
        http.emit('connection', socket);
        socket.resume();
      }
    });
  });
  server.listen(options.port ?? 0, '127.0.0.1');
  await once(server, 'listening');

  return {
    services: addressesOn((server.address() as AddressInfo).port),
    caFile,
    control,
    async close() {
      for (const socket of sockets) socket.destroy();
      server.close();
      await once(server, 'close');
    },
  };
}

function createRequestHandler(modules: CloudModule[]) {
  return async (request: IncomingMessage, response: ServerResponse) => {
    try {
      for (const module of modules) {
        if (await module.handle(request, response)) return;
      }
      sendJson(response, 404, { code: 'NOT_FOUND', message: `No service handles ${request.url}` });
    } catch (error) {
      const isAborted = !request.complete;
      if (!isAborted) console.error(error);
      response.destroy();
    }
  };
}

/** The contents of an installation's "services.json". All zones point to this server. */
function addressesOn(port: number) {
  const api = `https://127.0.0.1:${port}`;
  const zone = {
    authorize: `http://127.0.0.1:${port}${ACCOUNT_PATHS.authorize}`,
    token: api + ACCOUNT_PATHS.token,
    tokenInfo: api + ACCOUNT_PATHS.tokenInfo,
    businessCredential: api + CREDENTIAL_PATHS.create,
    gatewayToken: api + CREDENTIAL_PATHS.gatewayToken,
    modelApi: `${api}/model/v1`,
    updatePages: api + UPDATE_PATHS.pages,
    billing: {
      taskStatus: api + BILLING_PATHS.taskStatus,
      privilegeQuery: api + BILLING_PATHS.privilegeQuery,
      orderOperate: api + BILLING_PATHS.orderOperate,
      membershipControl: api + BILLING_PATHS.membershipControl,
      checkout: `http://127.0.0.1:${port}${BILLING_PATHS.checkout}?startmode=cashierpage`,
      mediaIds: ['pelvodevu'],
    },
    fileUpload: api + UPLOAD_PATHS.base,
    modelQuery: api + MODEL_QUERY_PATH,
    skillApi: api + SKILL_API_PATH,
    pluginChannel: `wss://127.0.0.1:${port}${PLUGIN_CHANNEL_PATH}`,
    contentSafety: api + SAFETY_PATH,
    feedback: api + FEEDBACK_PATHS.base,
    complainCenter: `http://127.0.0.1:${port}${COMPLAINT_PATHS.page}`,
  };
  return { ...CLIENT, zones: { prod: zone, green: zone, blue: zone } };
}
