/*
 * Offers the customer display engine to the rest of the app as plain functions, all working on the
 * one shared engine, so that callers need not know it.
 */
import { customerDisplayEngine as engine } from "./engine";

export type { CustomerDisplayPosAction } from "./engine";
export type { MainDisplayState } from "./uplink";

export const startCustomerDisplayService = () => engine.start();
export const stopCustomerDisplayService = () => engine.stop();
/**
 * Taken from the engine when this module loads and called without it as `this`, unlike
 * sendDisplayAction, which is bound below.
 */
export const publishMainDisplayState = engine.publishMainDisplayState;
/** For the sales screen: what customers press on their display. */
export const onCustomerDisplayPosAction = engine.onPosAction;
export const setMainDisplayOn = (flag: boolean) => engine.setMainDisplayOn(flag);
export const setMainDisplayTarget = (id: number | string) => engine.setMainDisplayTarget(id);
export const refreshCustomerDisplayTargets = () => engine.refreshTargets();
export const commandExitCustomerDisplay = (target: string) => engine.commandExit(target);
export const sendCustomerDisplayAction = engine.sendDisplayAction.bind(engine);
export const enterCustomerDisplayMode = () => engine.enterPassiveMode();
export const showStoredDisplayMode = engine.showStoredSettings;
