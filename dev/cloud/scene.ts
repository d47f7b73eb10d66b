import type { DockElementContextPayload } from '#shared/chat/elements';
import type { ComposerContextFile } from '#shared/chat/user-context';

/** The state of the current turn, derived from the request's messages. */
export interface SceneTurn {
  question: string;
  /** The files that the user attached to the question. */
  files?: ComposerContextFile[];
  /** What the user picked in an open document. */
  elements?: DockElementContextPayload[];
  /** The skills that the user attached to the question. */
  skills?: string[];
  /** The skills that the model may use by itself. */
  offeredSkills?: string[];
  /** The commands of the connectors that the user picked. */
  connectors?: string[];
  /** The name of the expert whose role the model plays. */
  role?: string;
  /** The previous question. */
  earlier?: string;
  /** Tool results since the question, in order. */
  results: string[];
}

export interface SceneAnswer {
  thinking?: string;
  text?: string;
  tools?: { name: string; args: object }[];
  /** Streaming speed. Defaults to 200 chunks of 4 characters per second. */
  pace?: { characters: number; piecesPerSecond: number };
  /** Fails the request with this HTTP status. */
  status?: number;
  /** Drops the connection after the text. */
  breaks?: boolean;
}

export interface Scene {
  /** The first scene whose trigger occurs in the question is played. */
  trigger: string;
  shows: string;
  play(turn: SceneTurn): SceneAnswer;
}
