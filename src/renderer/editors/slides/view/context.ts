/*
 * Gives components the slide editor from the nearest provider, which they need above them, and
 * subscribes them to the parts of its store they select.
 */
import { createContext, use } from 'react';
import { useStore } from 'zustand';
import type { SlideEditor, SlideEditorState } from '../model/slide-editor.ts';

export const EditorContext = createContext<SlideEditor | undefined>(undefined);

export const useEditor = () => use(EditorContext)!;

export function useEditorState<T>(select: (state: SlideEditorState) => T): T {
  return useStore(useEditor().store, select);
}

export const useSlide = () => useEditorState(({ slides, slideIndex }) => slides[slideIndex]!);
