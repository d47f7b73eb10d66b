/*
 * Collects the cloud's services in one ordered list and derives the combined control and address
 * types from it. A service that returns false passes the request on, so the position in the list
 * decides who answers when two would match. Adding a service to the list also extends both types,
 * with no second place to edit.
 */
import { accountService } from './account.ts';
import { cloudAgentService } from './agent/agent-service.ts';
import { analyticsService } from './analytics.ts';
import { billingService } from './billing.ts';
import { complaintService } from './complaints.ts';
import { connectorService } from './connectors/connector-service.ts';
import { controlService } from './control.ts';
import { credentialService } from './credential.ts';
import { driveService } from './drive/drive-service.ts';
import { feedbackService } from './feedback.ts';
import { galleryService } from './gallery/gallery.ts';
import { marketModelService } from './market-models.ts';
import { modelService } from './model-api.ts';
import { auxiliaryModelService } from './model-auxiliary.ts';
import { phoneService } from './phone/phone-service.ts';
import { plantUmlService } from './plantuml.ts';
import { pluginChannelService } from './plugin-channel.ts';
import { safetyService } from './safety.ts';
import { skillApiService } from './skill-api.ts';
import { deviceStatusService } from './themes/device-status.ts';
import { themeService } from './themes/theme-gateway.ts';
import { reportService } from './topics/report-service.ts';
import { updateService } from './updates.ts';
import { uploadService } from './uploads.ts';
import { vendorService } from './vendors/vendor-service.ts';
import { webService } from './web/web-service.ts';

/** A request is offered to the services in this order. `controlService` delays or fails those after it. */
export const SERVICES = [
  auxiliaryModelService,
  controlService,
  accountService,
  credentialService,
  billingService,
  safetyService,
  complaintService,
  modelService,
  driveService,
  uploadService,
  updateService,
  feedbackService,
  marketModelService,
  galleryService,
  connectorService,
  vendorService,
  skillApiService,
  pluginChannelService,
  cloudAgentService,
  reportService,
  phoneService,
  themeService,
  deviceStatusService,
  webService,
  plantUmlService,
  analyticsService,
] as const;

/**
 * Turns a union into an intersection: `{ a: 1 } | { b: 2 }` becomes `{ a: 1 } & { b: 2 }`. Each
 * member becomes the parameter of a function type, and one parameter type that suits all those
 * functions must be the intersection.
 */
type Intersection<Union> = (Union extends unknown ? (part: Union) => void : never) extends (all: infer All) => void
  ? All
  : never;
/**
 * Takes what each service's `control` or `addresses` function returns and merges the results. Both
 * functions are optional, hence `NonNullable`. For `plantUmlService`, "control" contributes
 * `plantUmlAnswer` and `plantUmlSources`, and "addresses" contributes `plantUml`.
 */
type Combined<Key extends 'control' | 'addresses'> = Intersection<
  ReturnType<NonNullable<(typeof SERVICES)[number][Key]>>
>;

/** The control fields of all services. To change them over HTTP, POST the new values to "/control". */
export type CloudControl = Combined<'control'>;
/**
 * One field per address, such as `skillApi` or `pluginChannel`. Services must use different names,
 * or their entries would collide.
 */
export type ZoneAddresses = Combined<'addresses'>;
