import { app } from './app.ts';
import { approvals } from './approvals.ts';
import { askUser } from './ask-user.ts';
import { auth } from './auth.ts';
import { aux } from './aux-calls.ts';
import { billing } from './billing.ts';
import { browser } from './browser.ts';
import { channel } from './channel.ts';
import { chat } from './chat.ts';
import { chips } from './chips.ts';
import { cloudFiles } from './cloud-files.ts';
import { complain } from './complain.ts';
import { connectors } from './connectors.ts';
import { cron } from './cron.ts';
import type { ArgumentTable } from './define.ts';
import { diagrams } from './diagrams.ts';
import { dock } from './dock.ts';
import { embedded } from './embedded.ts';
import { experts } from './experts.ts';
import { feedback } from './feedback.ts';
import { files } from './files.ts';
import { framework } from './framework.ts';
import { localFs } from './local-fs.ts';
import { log } from './log.ts';
import { memory } from './memory.ts';
import { models } from './models.ts';
import { network } from './network.ts';
import { permissions } from './permissions.ts';
import { pptxCom } from './pptx-com.ts';
import { review } from './review.ts';
import { rezuvevoviz } from './rezuvevoviz.ts';
import { skills } from './skills.ts';
import { terminal } from './terminal.ts';
import { tracking } from './tracking.ts';
import { window } from './window.ts';
import { workspaces } from './workspaces.ts';

export const ARGUMENTS: ArgumentTable = {
  app,
  approvals,
  askUser,
  auth,
  aux,
  billing,
  browser,
  channel,
  chat,
  chips,
  cloudFiles,
  complain,
  connectors,
  cron,
  diagrams,
  dock,
  embedded,
  experts,
  feedback,
  files,
  framework,
  localFs,
  log,
  memory,
  models,
  network,
  permissions,
  pptxCom,
  review,
  rezuvevoviz,
  skills,
  terminal,
  tracking,
  window,
  workspaces,
};
